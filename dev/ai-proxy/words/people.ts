import { normalizeText } from '../reading/text.ts'

/** Words for a person's relation to the writer, as in "my sister Ana". In English, German and French. */
const RELATION_WORDS = `
sister brother friend husband wife partner boyfriend girlfriend mother father son daughter boss manager colleague coworker teacher
neighbour neighbor cousin aunt uncle flatmate roommate therapist coach fiancé fiancée niece nephew grandson granddaughter dog cat
schwester bruder freund freundin mann frau partnerin tochter sohn chef chefin kollege kollegin lehrer lehrerin nachbar nachbarin
cousine tante onkel mitbewohner mitbewohnerin neffe nichte hund katze kater therapeutin therapeut trainerin trainer
sœur soeur frère ami amie copain copine mari femme fille fils collègue prof voisin voisine oncle colocataire chien chat
`
const relationWords = new Set(normalizeText(RELATION_WORDS).trim().split(/\s+/))
export const isRelationWord = (word: string) => relationWords.has(word)

/** Words that often have a capital letter, but aren't the name of a person. */
export const capitalizedNonNames = new Set(
  `so then but and well now later yes no oh what why how who when where
  i he she they it we you this that there here nobody everybody everyone somebody the a an my our his her monday tuesday wednesday
  thursday friday saturday sunday january february march april may june july august september october november december easter
  christmas english french german spanish italian chinese japanese god internet google netflix instagram whatsapp zoom
  montag dienstag mittwoch donnerstag freitag samstag sonntag ich und oder
  london edinburgh glasgow manchester dublin paris lyon marseille brussels bruxelles amsterdam berlin hamburg munich cologne frankfurt
  vienna zurich geneva genève rome venice naples madrid barcelona lisbon porto copenhagen stockholm oslo helsinki prague budapest
  warsaw athens istanbul moscow boston chicago toronto montreal vancouver melbourne tokyo kyoto beijing shanghai hongkong singapore delhi mumbai
  britain england scotland wales ireland france germany austria switzerland italy spain portugal netherlands belgium denmark sweden norway
  finland poland greece turkey russia ukraine america canada mexico brazil australia japan china europe africa asia`.split(
    /\s+/,
  ),
)
/** Verbs that show that the unknown word before them is a person's name, as in "Zoltan said". */
export const verbsAfterNames = new Set(
  `has had is was says say said came comes rang told asked went made slept took put looked wants read played helped drove walked
  closed talked sent gave thinks knows will would could did does stood sat lent swears shut drew wrote laughed called thought texted
  cooked cried smiled hugged`.split(/\s+/),
)
/** Words that are followed by the name of a person, as in "told Zoltan". */
export const wordsBeforeNames = new Set(
  'with told rang saw asked showed miss missed called met texted hugged thanked helped avec chez appelé vu'.split(' '),
)
