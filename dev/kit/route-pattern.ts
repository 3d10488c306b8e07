/** Answers the parameters of a request that a pattern fits: "GET /user-device/{id}", "POST /files/*", "*". */
export type RouteMatcher = (method: string, path: string) => Record<string, string> | undefined;

export function routeMatcher(pattern: string): RouteMatcher {
  if (pattern === '*') return () => ({});
  const [wantedMethod, wantedPath = ''] = pattern.split(' ');
  const source = wantedPath
    .split(/(\{\w+\}|\*)/)
    .map((piece) => {
      if (piece === '*') return '.*';
      const name = /^\{(\w+)\}$/.exec(piece)?.[1];
      return name ? `(?<${name}>[^/]+)` : piece.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
    })
    .join('');
  const expression = new RegExp(`^${source}$`);
  return (method, path) => {
    const match = method === wantedMethod ? expression.exec(path) : null;
    if (!match) return undefined;
    return Object.fromEntries(
      Object.entries(match.groups ?? {}).map(([name, value]) => [name, decodeURIComponent(value)]),
    );
  };
}
