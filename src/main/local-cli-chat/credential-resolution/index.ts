export * from './cli-credential-resolution-error.ts';
export * from './composite-credential-resolver.ts';
export * from './credential-snapshot.ts';
export * from './resolve-cli-credential.ts';
