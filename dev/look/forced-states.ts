const state = /:(hover|active|focus-visible|focus)(?![\w-])/g;

/** Lets `data-force="hover active"` show an element as the pointer or the keyboard would, by the page's own rules. */
export function allowForcedStates(document: Document): void {
  for (const sheet of document.styleSheets) rewrite(sheet.cssRules);
}

function rewrite(rules: CSSRuleList): void {
  for (const rule of rules) {
    if (rule instanceof CSSStyleRule) {
      rule.selectorText = rule.selectorText.replace(state, ":is(:$1, [data-force~='$1'])");
    } else if (rule instanceof CSSGroupingRule) {
      rewrite(rule.cssRules);
    }
  }
}
