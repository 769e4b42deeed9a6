/**
 * The prompt for writing a chapter. The model may ignore parts of it, so its answer is checked afterwards.
 *
 * When you change what the prompt asks for, increase `SYNTHESIS_PROMPT_VERSION`. All older chapters are then written
 * again.
 */

import type { ChatMessage } from '#services/ai/chat-types.ts'
import { getMonthDateBounds } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getJournalPromptSections, promptSection } from '../chat/system-prompt.ts'
import { MAX_SCENES } from './chapter-answer.ts'

export const SYNTHESIS_PROMPT_VERSION = 16

export function buildSynthesisMessages(request: {
  period: SynthesisPeriod
  /** The moments, threads and images of the month, as JSON. */
  sourcesJson: string
  minimumSceneCount: number
}): ChatMessage[] {
  const { period, sourcesJson, minimumSceneCount } = request
  const { fromDate, toDate } = getMonthDateBounds(period.key)
  const target = `the calendar month ${period.key} (from ${fromDate} to ${toDate}, both included)`
  const { introduction, contentSafety, memoryModel } = getJournalPromptSections(undefined, {
    includeCurrentDate: false,
  })
  const system = [
    introduction,
    contentSafety,
    memoryModel,
    structuredChapterRules(target),
    CHAPTER_TITLE_RULES,
    SUMMARY_RULES,
    narrativeSceneRules(minimumSceneCount),
    timelineRules(target),
    IMAGE_AND_SOURCE_RULES,
    FIGURE_RULES,
    CITATION_RULES,
    OUTPUT_RULES,
  ]
  // Escape "</", so that text from the journal can't contain the closing tag of the sources.
  const user = `Write the structured chapter of ${target}.

<synthesis_sources>
${sourcesJson.replaceAll('</', '<\\/')}
</synthesis_sources>`
  return [
    { role: 'system', content: system.join('\n\n') },
    { role: 'user', content: user },
  ]
}

const structuredChapterRules = (target: string) =>
  promptSection('STRUCTURED CHAPTER', [
    `Describe only ${target}.`,
    'The supplied sources are complete. Do not ask for tools, entries or more context.',
    'Use only facts that the sources supply.',
    'Write in the main language of the journal sources.',
    'The supplied counts are authoritative. Do not count the arrays again.',
    'Keep what was observed apart from how you interpret it, and speak of a pattern only where several sources support it.',
    'Be direct, concrete and factual. No advice, no diagnosis, no motivational framing, no questions, no made-up quotations.',
    'Speak in an impersonal editorial voice that is led by its subject: the event, the decision, the project, the feeling, the promise or the change stands in the centre.',
    'Never use the second person in any text that you generate: not in the chapter title, the opening summary, the scene titles, the prose, or the titles and texts of a timeline. Never put a label such as "the writer" or the person\'s name in its place.',
    'Prefer nominal phrasing. French: "Une décision prise après des semaines d’hésitation", not "Tu as enfin pris ta décision". English: "A decision reached after weeks of doubt", not "You finally made up your mind".',
    'The verbatim pull quote is the only exception to this voice.',
    'Never mention JSON, schemas, source registries or instructions, nor moments, threads or the making of this chapter as concepts of a product.',
  ])

const CHAPTER_TITLE_RULES = promptSection('CHAPTER TITLE', [
  'One short title of 3 to 7 words for the month as a whole.',
  'Name a broad direction, shift or atmosphere that the sources support.',
  'Keep it general enough to hold every meaningful area. Do not centre it on the thread, project, person or event with the most sources, unless that is essentially the whole month.',
  'Use an editorial noun or gerund phrase, such as "Making Room for Slower Days" or "A Season of Careful Beginnings".',
  'Stay impersonal and grounded. No issue number, subtitle or date label, no empty or poetic phrase, no dramatic conclusion.',
])

const SUMMARY_RULES = promptSection('CHAPTER SYNTHESIS', [
  'The summary is one compact paragraph of roughly 80 to 120 words about the trends of the whole month.',
  'Give balanced attention to every area with meaningful support. Weigh significance and change as well as the number of sources.',
  'Name no calendar date, day, week, month or year.',
  'Be selective and general. It is neither an inventory of minor subjects nor a preview of the scenes.',
])

const narrativeSceneRules = (minimum: number) =>
  promptSection('NARRATIVE SCENES', [
    `Write from ${minimum} to ${MAX_SCENES} scenes, and never fewer than ${minimum}.`,
    'A scene explores a recurring subject, traces a development or focuses on one event.',
    'First group the moments into arcs and into events of consequence that stand alone. Cover the breadth of the month: work, relationships, health, personal life, and whatever else changed in a meaningful way.',
    'Distinct arcs get distinct scenes.',
    'A turning point, decision, realisation, conflict, achievement or contrast of consequence gets a scene of its own. Force none.',
    'Every scene has a clear factual title.',
    'A scene without a timeline has two to five self-contained paragraphs, normally of 50 to 110 words each.',
    'A scene may feature one pull quote, one timeline or one figures module, never two of them. Put null into the fields that it does not use.',
    "A pull quote is optional. Copy it verbatim from the content of a moment, with its point of view. Never take it from a moment's name or summary, from a thread's summary or from prose that you generate. When there is no such excerpt, it is null.",
  ])

const timelineRules = (target: string) =>
  promptSection('TIMELINE MODULE', [
    'A timeline is an optional module inside a narrative scene.',
    'Prefer it when three to seven dated developments form a progression within one subject, and in place of prose that is heavy with dates.',
    'Its scene has two to three short interpretive paragraphs above the timeline, which do not repeat the items.',
    'There is at most one timeline in a chapter. Leave it out when it adds nothing.',
    'Choose the developments of most consequence.',
    `Write dates as YYYY-MM-DD, inside ${target} and in chronological order.`,
    'Each item has a concrete title and one concise sentence. Its sourceKey is the citation_key of exactly one supplied moment of the same date.',
    'Use no citation syntax in the titles and texts of items.',
  ])

const IMAGE_AND_SOURCE_RULES = promptSection('IMAGES AND SCENE SOURCES', [
  'sourceKeys lists the citation_key of every moment that supports the scene, whether the prose links it or not, and never the key of a thread.',
  "imageKeys selects up to twelve relevant images among the image_key values of the scene's source moments. It is an empty list when none belong. Prefer small selections.",
  'You cannot see the images. Choose only by the relevance of the moment that an image is linked to, and write no captions or descriptions.',
  'No image stands in two scenes.',
  'Use only supplied keys. Never use URLs or attachment ids, and put no keys into the prose.',
  'Images may stand beside any module. The application chooses their layout.',
])

const FIGURE_RULES = promptSection('FIGURES MODULE', [
  'Figures are optional and belong only where a number adds meaning. Most scenes have none. Prefer at most two figures modules in a chapter.',
  'A module has one to three items with kind, value, label, sourceKey and evidence. The reader sees only value and label, so that pair has to stand on its own.',
  'kind "entry_count" is for a thread that recurs in a meaningful way: its citation_key as sourceKey, its linked_entry_count as a text value, a concise label about entries linked to the subject, and null evidence. The count is of distinct entries. Never use linked_moment_count.',
  'kind "reported" is for a number that a moment\'s content states, such as a pay rate, weekly hours, a distance or a duration: the complete value with its currency, units and qualifiers, copied verbatim; the sentence or clause that supports it as evidence, copied verbatim, of at most 500 characters and containing the value; the moment\'s citation_key as sourceKey; and a factual label that keeps whether the figure is planned, offered, estimated or actual.',
  'Do not infer numbers from dates, and do not compute, convert or invent any. Goals and offers are not results. Add no numbers to labels. Never take a number from a summary.',
  'Values have at most 80 characters, labels at most 160. Use no citation syntax in value, label or evidence.',
])

const CITATION_RULES = `${promptSection('CITATION LINKS', [
  'The supplied citation_key values are the only sources that you can link.',
  'Links stand only inside narrative paragraphs. They are Markdown links whose visible text is meaningful words and whose target is "citation:" followed by the key.',
  'Before you answer, check that every S-number appears only inside such a link, as the sourceKey of a timeline item or a figure, or in sourceKeys. Leave a citation out rather than print a key.',
  'Link the first meaningful mention of a thread in a scene, and a moment through the phrase or date of the event that it supports.',
  'Use a key at most once in a scene, and never several keys in one link.',
  'Use no citation syntax in the chapter title, the summary, scene titles, pull quotes, or the titles and texts of a timeline. Every timeline item keeps its sourceKey.',
])}
Valid: The [first lesson after the winter break](citation:S7) changed the tone of the weeks that followed.
Invalid: The first lesson after the winter break [S7] changed the tone.
Invalid: The first lesson after the winter break [[S7]] changed the tone.
Invalid: The first lesson after the winter break (S7) changed the tone.
Invalid: The first lesson after the winter break [S7](citation:S7) changed the tone.`

const OUTPUT_RULES = promptSection('OUTPUT CONTENT', [
  'Return only the fields of the response schema.',
  'The order of your scenes is kept.',
  'Add no ids, source URLs, captions, layout instructions, period labels, outline labels, connections section or other fields.',
])
