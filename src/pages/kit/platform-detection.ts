/** For what the screens draw apart on each system. A user agent that names two systems counts as both. */
export function usePlatformDetection() {
  const platform = navigator.platform?.toLowerCase() ?? '';
  const agent = navigator.userAgent?.toLowerCase() ?? '';
  return {
    isMacOS: platform.startsWith('mac') || agent.includes('mac os x'),
    isWindows: platform.startsWith('win') || agent.includes('windows'),
    isLinux: platform.startsWith('linux') || agent.includes('linux'),
  };
}
