import MarkdownIt from 'markdown-it';
import { boldBesideChinese } from '#app-shared/base/chinese-markdown.ts';

/** Without HTML and pictures, which would tell others that somebody reads. */
export const markdown = new MarkdownIt({ linkify: true }).disable('image');
boldBesideChinese(markdown);
markdown.renderer.rules.link_open = (tokens, place, options, _, renderer) => {
  const link = tokens[place]!;
  link.attrSet('target', '_blank');
  link.attrSet('rel', 'noreferrer');
  // A path on the computer would be asked of whoever shows this page.
  if (!/^(?:https?|mailto):/i.test(String(link.attrGet('href')))) link.attrs = null;
  return renderer.renderToken(tokens, place, options);
};
