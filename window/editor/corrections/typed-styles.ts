import { defaultStyleSpecs } from '@blocknote/core'

/**
 * The text styles of the editor. Typed Markdown syntax such as "*" works only directly beside a word, as in Markdown.
 * BlockNote would turn "2 * 3 * 4" into an italic 3 and remove the asterisks.
 */
export const textStyleSpecs: typeof defaultStyleSpecs = {
  ...defaultStyleSpecs,
  bold: withRulesAtWordEdges(defaultStyleSpecs.bold),
  italic: withRulesAtWordEdges(defaultStyleSpecs.italic),
  strike: withRulesAtWordEdges(defaultStyleSpecs.strike),
  code: withRulesAtWordEdges(defaultStyleSpecs.code),
}

/** Tiptap options for pasting: URLs become links, but Markdown syntax in pasted text creates no styles. */
export const linkPasteRulesOnly = { enablePasteRules: ['link'] }

function withRulesAtWordEdges<Spec extends typeof defaultStyleSpecs.bold | typeof defaultStyleSpecs.strike>(
  spec: Spec,
): Spec {
  const mark = spec.implementation.mark.extend({
    addInputRules() {
      return this.parent?.().map(limitToWordEdges) ?? []
    },
  })
  return { ...spec, implementation: { ...spec.implementation, mark } }
}

/**
 * Limits a rule to syntax directly beside words. BlockNote's pattern starts with the space before the first sign and
 * ends after the last one. For code it starts with any character and removes it: in a line with two backticks as
 * apostrophes, "geht`s" would become "geh".
 */
function limitToWordEdges<Rule extends { find: unknown }>(rule: Rule): Rule {
  const { find } = rule
  if (find instanceof RegExp) {
    const noSpaceAfterFirstSign = '(?!\\s?[*_~`]+\\s)'
    const noSpaceBeforeLastSign = '(?<!\\s[*_~`]+ ?)'
    const source = find.source.replace('(^|[^`])', '((?<![\\p{L}\\p{N}`]))')
    rule.find = new RegExp(noSpaceAfterFirstSign + source + noSpaceBeforeLastSign, 'u')
  }
  return rule
}
