/** Who is signed in in which window, and who may act under that sign-in. */
export { AccountBinding, type ProductionAccountContext } from './account-binding.ts';
export { askService, type SignedInService } from './ask-service.ts';
export { AccountScope, type CurrentAccount } from './current-account.ts';
export { type AuthorizationLease, AuthorizationLeases } from './authorization-leases.ts';
export {
  type CredentialContext,
  type FrameIdentity,
  LocalCliAuthenticationGuard,
  type RendererAuthorization,
} from './LocalCliAuthenticationGuard.ts';
