export * from './launch-diagnostics.ts';
export * from './local-cli-diagnostics.ts';
