import { defaultStyleSpecs } from '@blocknote/core'

/**
 * The text styles of the editor. Typed Markdown syntax such as "*" works only directly beside a word, as in Markdown.
 * BlockNote would turn "2 * 3 * 4" into an italic 3 and remove the asterisks.
 */
export const textStyleSpecs: typeof defaultStyleSpecs = {
  ...defaultStyleSpecs,
  bold: limitSyntaxToWordEdges(defaultStyleSpecs.bold),
  italic: limitSyntaxToWordEdges(defaultStyleSpecs.italic),
  strike: limitSyntaxToWordEdges(defaultStyleSpecs.strike),
  code: limitSyntaxToWordEdges(defaultStyleSpecs.code),
}

/** Tiptap options for pasting: URLs become links, but Markdown syntax in pasted text creates no styles. */
export const linkPasteRulesOnly = { enablePasteRules: ['link'] }

function limitSyntaxToWordEdges<Spec extends typeof defaultStyleSpecs.bold | typeof defaultStyleSpecs.strike>(
  spec: Spec,
): Spec {
  const mark = spec.implementation.mark.extend({
    addInputRules() {
      const rules = this.parent?.() ?? []
      for (const rule of rules) {
        if (rule.find instanceof RegExp) rule.find = limitPatternToWordEdges(rule.find)
      }
      return rules
    },
  })
  return { ...spec, implementation: { ...spec.implementation, mark } }
}

const NO_SPACE_AFTER_OPENING_SYNTAX = '(?!\\s?[*_~`]+\\s)'
const NO_SPACE_BEFORE_CLOSING_SYNTAX = '(?<!\\s[*_~`]+ ?)'
/**
 * BlockNote's pattern for code (text between backticks) begins with this part. It also matches the character before the
 * first backtick, and BlockNote would delete that character unless it is a space.
 */
const CHARACTER_BEFORE_CODE = '(^|[^`])'
const NO_WORD_BEFORE_CODE = '((?<![\\p{L}\\p{N}`]))'

/**
 * Limits a pattern to Markdown syntax at the edges of words. Some users write backticks as apostrophes, as in "geht`s".
 * BlockNote would turn the text between two of these into code, and delete the letter before the first one.
 */
function limitPatternToWordEdges({ source }: RegExp): RegExp {
  const styledText = source.replace(CHARACTER_BEFORE_CODE, NO_WORD_BEFORE_CODE)
  return new RegExp(`${NO_SPACE_AFTER_OPENING_SYNTAX}${styledText}${NO_SPACE_BEFORE_CLOSING_SYNTAX}`, 'u')
}
