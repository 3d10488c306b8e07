/*
 * Turns source text into lines of tokens with a role each, by running highlight.js with an emitter
 * of its own. Emitter and grammars are set up once, when the module loads, since highlightCode
 * relies on both. During a run the emitter keeps a stack of roles and collects tokens instead of
 * markup; linesOf then cuts these at the line breaks. The grammars' scope names become roles
 * through a table that is searched from the most specific name to the most general.
 */
import type { Emitter, LanguageFn } from 'highlight.js';
import hljs from 'highlight.js/lib/core';
import bash from 'highlight.js/lib/languages/bash';
import csharp from 'highlight.js/lib/languages/csharp';
import css from 'highlight.js/lib/languages/css';
import diff from 'highlight.js/lib/languages/diff';
import go from 'highlight.js/lib/languages/go';
import java from 'highlight.js/lib/languages/java';
import javascript from 'highlight.js/lib/languages/javascript';
import json from 'highlight.js/lib/languages/json';
import markdown from 'highlight.js/lib/languages/markdown';
import powershell from 'highlight.js/lib/languages/powershell';
import python from 'highlight.js/lib/languages/python';
import rust from 'highlight.js/lib/languages/rust';
import sql from 'highlight.js/lib/languages/sql';
import typescript from 'highlight.js/lib/languages/typescript';
import xml from 'highlight.js/lib/languages/xml';
import yaml from 'highlight.js/lib/languages/yaml';
import type { HighlightLanguage } from '#pages/components/message/markdown/highlight-languages.ts';
import type { HighlightRole, HighlightToken } from '#pages/components/message/markdown/highlight-messages.ts';

/**
 * The Record type makes the compiler demand a grammar for each HighlightLanguage. Some share one:
 * tsx is read as typescript, html and vue as xml.
 */
const grammars: Readonly<Record<HighlightLanguage, LanguageFn>> = {
  typescript,
  tsx: typescript,
  javascript,
  jsx: javascript,
  json,
  bash,
  powershell,
  python,
  csharp,
  java,
  go,
  rust,
  sql,
  html: xml,
  css,
  vue: xml,
  yaml,
  markdown,
  diff,
};

/** By the grammars' names for what they find; the longest name that fits counts. */
const roles: Readonly<Record<string, HighlightRole>> = {
  comment: 'comment',
  quote: 'comment',
  keyword: 'keyword',
  built_in: 'constant',
  literal: 'constant',
  type: 'type',
  class: 'type',
  string: 'string',
  regexp: 'string',
  char: 'string',
  code: 'string',
  addition: 'string',
  deletion: 'keyword',
  number: 'number',
  title: 'function',
  'title.class': 'type',
  section: 'function',
  params: 'parameter',
  attr: 'constant',
  attribute: 'constant',
  property: 'constant',
  'variable.constant': 'constant',
  'variable.language': 'constant',
  symbol: 'constant',
  bullet: 'constant',
  meta: 'comment',
  tag: 'punctuation',
  name: 'keyword',
  'selector-tag': 'keyword',
  'selector-class': 'function',
  'selector-id': 'function',
  'selector-attr': 'function',
  'selector-pseudo': 'function',
  punctuation: 'punctuation',
  operator: 'operator',
  link: 'link',
};

/** Takes the pieces as the grammar finds them, in place of the markup that is made of them otherwise. */
class TokenEmitter implements Emitter {
  readonly tokens: HighlightToken[] = [];
  /**
   * Roles of the scopes that are open now, the innermost last. The 'text' at the bottom is for
   * what lies outside of them, so at(-1) finds a role as long as starts and ends are balanced.
   */
  readonly #scopes: HighlightRole[] = ['text'];

  startScope(name: string): void {
    // An unknown scope repeats the role around it instead of being left out, because endScope pops
    // one entry whether the name was known or not.
    this.#scopes.push(roleOf(name) ?? this.#scopes.at(-1)!);
  }

  endScope(): void {
    this.#scopes.pop();
  }

  /** The library calls the two by either name. */
  readonly openNode = this.startScope;
  readonly closeNode = this.endScope;

  addText(text: string): void {
    this.#add({ role: this.#scopes.at(-1)!, text });
  }

  __addSublanguage(emitter: Emitter): void {
    // Text in an embedded language, such as a script within html, was collected by another
    // emitter. Its tokens keep their own roles, whatever scope is open here.
    if (emitter instanceof TokenEmitter) for (const token of emitter.tokens) this.#add(token);
  }

  finalize(): void {}

  /**
   * highlight.js asks the emitter for markup at the end of a run. Here only the tokens are read,
   * so there is none to give.
   */
  toHTML(): string {
    return '';
  }

  #add({ role, text }: HighlightToken): void {
    const last = this.tokens.at(-1);
    // Neighbours of one role become one token: 'a' and 'b', both keywords, are kept as 'ab'. A new
    // token is a new object, so lengthening it leaves the tokens of an embedded emitter as they
    // were.
    if (last?.role === role) last.text += text;
    else if (text !== '') this.tokens.push({ role, text });
  }
}

hljs.configure({ __emitter: TokenEmitter });
// The others find it under this name within their own text.
hljs.registerLanguage('xml', xml);
for (const [language, grammar] of Object.entries(grammars)) hljs.registerLanguage(language, grammar);

/** Fails when the grammar cannot cope with the source. */
export function highlightCode(source: string, language: HighlightLanguage): HighlightToken[][] {
  // With ignoreIllegals, text that a grammar calls illegal does not stop the run. Other failures
  // are caught by highlight.js in its safe mode and handed over as errorRaised, so they have to be
  // thrown on for the caller to notice.
  const { _emitter: emitter, errorRaised } = hljs.highlight(source, { language, ignoreIllegals: true });
  if (errorRaised) throw errorRaised;
  return linesOf(emitter instanceof TokenEmitter ? emitter.tokens : []);
}

function linesOf(tokens: readonly HighlightToken[]): HighlightToken[][] {
  // Starts with one line, so empty source gives a single empty line. A token across breaks goes on
  // with its role: a comment 'a\n\nb' gives a line with 'a', an empty line and a line with 'b'.
  const lines: HighlightToken[][] = [[]];
  for (const { role, text } of tokens) {
    for (const [index, part] of text.split('\n').entries()) {
      if (index > 0) lines.push([]);
      if (part !== '') lines.at(-1)!.push({ role, text: part });
    }
  }
  return lines;
}

/** "title.class.inherited" is looked up as that, as "title.class" and as "title". */
function roleOf(scope: string): HighlightRole | undefined {
  // Cuts off the last part in each round. Without a dot lastIndexOf gives -1, which Math.max
  // raises to 0, so the name becomes empty and the loop ends; slicing to -1 would take off single
  // letters instead.
  for (let name = scope; name !== ''; name = name.slice(0, Math.max(name.lastIndexOf('.'), 0))) {
    // Looks at own entries only, so a scope called 'constructor' does not find what the table
    // inherits from Object.
    if (Object.hasOwn(roles, name)) return roles[name];
  }
  return undefined;
}
