/** A browser that is paired with this computer. */
export interface RemoteOwner {
  kind: 'remote';
  computerId: string;
  authorizationId: string;
}

/** Who may use a handle: a window, by its id, or a paired browser. */
export type ResourceOwner = number | RemoteOwner;

/** Equal for the same owner only. Also the name of the folder that holds the owner's files. */
export const resourceOwnerKey = (owner: ResourceOwner): string =>
  typeof owner === 'number' ? String(owner) : `remote-${encoded(owner.computerId)}-${encoded(owner.authorizationId)}`;

/** The hyphen separates the parts, and Windows allows no asterisk in names. */
const encoded = (id: string): string => encodeURIComponent(id).replaceAll('-', '%2D').replaceAll('*', '%2A');
