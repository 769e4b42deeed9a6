import { defaultStyleSpecs } from '@blocknote/core'

/**
 * The styles of a text. The signs that make them while one types, such as "*", do so only right at a word, as in Markdown:
 * the editor kit would turn "2 * 3 * 4" into a slanted 3 without its signs.
 */
export const textStyleSpecs: typeof defaultStyleSpecs = {
  ...defaultStyleSpecs,
  bold: typedAtWords(defaultStyleSpecs.bold),
  italic: typedAtWords(defaultStyleSpecs.italic),
  strike: typedAtWords(defaultStyleSpecs.strike),
  code: typedAtWords(defaultStyleSpecs.code),
}

/** Signs make styles only while one types. In pasted words nothing but addresses is looked for. */
export const plainPaste = { enablePasteRules: ['link'] }

function typedAtWords<Spec extends typeof defaultStyleSpecs.bold | typeof defaultStyleSpecs.strike>(spec: Spec): Spec {
  const mark = spec.implementation.mark.extend({
    addInputRules() {
      return this.parent?.().map(atWords) ?? []
    },
  })
  return { ...spec, implementation: { ...spec.implementation, mark } }
}

/**
 * The kit's pattern begins with the blank before the first sign, and ends behind the last one. For code it begins with any
 * letter, which would be gone: of "geht`s" in a line with another such apostrophe only "geh" would stay.
 */
function atWords<Rule extends { find: unknown }>(rule: Rule): Rule {
  const { find } = rule
  if (find instanceof RegExp) {
    const source = find.source.replace('(^|[^`])', '((?<![\\p{L}\\p{N}`]))')
    rule.find = new RegExp(`(?!\\s?[*_~\`]+\\s)${source}(?<!\\s[*_~\`]+ ?)`, 'u')
  }
  return rule
}
