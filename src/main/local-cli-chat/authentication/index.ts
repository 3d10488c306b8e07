/** Who is signed in in which window, and who may act under that sign-in. */
export { type AuthorizationLease, AuthorizationLeases } from './authorization-leases.ts';
export {
  type CredentialContext,
  type FrameIdentity,
  LocalCliAuthenticationGuard,
  type RendererAuthorization,
} from './LocalCliAuthenticationGuard.ts';
