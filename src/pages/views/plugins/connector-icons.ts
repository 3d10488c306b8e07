const aliases: ReadonlyMap<string, string> = new Map([
  ['twitter', 'x-twitter'],
  ['x', 'x-twitter'],
  ['x_twitter', 'x-twitter'],
  ['wechat', 'wechat-mp'],
  ['wechat_mp', 'wechat-mp'],
  ['wechat_channels', 'wechat-channels'],
]);

/** The skin's name for the picture of a built-in connector, whose id is "provider:platform". */
export function connectorIconAsset(connectorId: string): string {
  const [provider = '', ...rest] = connectorId.trim().toLowerCase().split(':');
  const platform = rest.join(':').trim();
  return `connector.${provider}.${aliases.get(platform) ?? platform}`;
}
