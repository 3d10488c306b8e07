import registrations from './targets.json' with { type: 'json' };

/** An element of a kit control takes its skin before the kit's own style, every other element after its component's. */
export type SkinHostKind = 'native' | 'control-kit-root';

/** One named part of a screen: the element whose `data-skin-id` is the id. */
export interface SkinTargetRegistration {
  readonly id: string;
  readonly component: string;
  readonly className: string;
  readonly hostKind: SkinHostKind;
  readonly status: 'active' | 'deprecated';
}

export const skinTargetIdPattern = /^[a-z][A-Za-z0-9]*(?:-[a-z][A-Za-z0-9]*)+$/;

const skinTargetRegistry = new Map<string, SkinTargetRegistration>();
const byId = new Intl.Collator();
let sorted: readonly SkinTargetRegistration[] | undefined;

export function registerSkinTarget(registration: SkinTargetRegistration): void {
  const { id } = registration;
  if (!skinTargetIdPattern.test(id)) throw new Error(`Invalid skin target ID: ${id}`);
  if (skinTargetRegistry.has(id)) throw new Error(`Skin target is already registered: ${id}`);
  skinTargetRegistry.set(id, Object.freeze({ ...registration }));
  sorted = undefined;
}

export const getSkinTarget = (id: string): SkinTargetRegistration | undefined => skinTargetRegistry.get(id);

export function listSkinTargets(): readonly SkinTargetRegistration[] {
  sorted ??= [...skinTargetRegistry.values()].toSorted((a, b) => byId.compare(a.id, b.id));
  return [...sorted];
}

// The list is read from the markup when the program is built (`dev/look/skin-targets.ts`).
for (const [component, ids] of Object.entries<Record<string, string>>(registrations)) {
  for (const [id, place] of Object.entries(ids)) {
    const [className = '', hostKind = 'native'] = place.split(' ');
    registerSkinTarget({ id, component, className, hostKind: hostKind as SkinHostKind, status: 'active' });
  }
}
