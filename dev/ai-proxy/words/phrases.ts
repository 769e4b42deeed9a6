import type { DayKey } from '#shared/day-key.ts'
import type { Language } from '../reading/language.ts'

/** The texts that the service adds to what it quotes from the journal, in one language. */
export interface Phrases {
  locale: string
  threadProfile: (name: string, what: string, since: DayKey) => string
  threadTypes: Record<string, string>
  yourRelation: (relation: string) => string

  foundInJournal: string
  closestMatches: string
  nothingFound: string
  noEntry: (date: string) => string
  wroteOnDay: (date: string) => string
  foundInChosenSources: string
  cannotTalk: string
  /** The answer to a user who may be in danger. It says where to get help. */
  getHelp: string

  comma: string
  colon: string
  quote: (text: string) => string
  onDate: (date: string) => string
  sameDay: string
  nextDay: string
  otherDays: string
  month: string
  /** `themes` is empty if the month has none. */
  overview: (themes: string, days: number) => string
  minorThemes: (themes: string) => string
  firstAndLastMoment: (first: string, last: string) => string
  quoteFromTheMiddle: (quote: string) => string
}

const NEEDS_MODEL = 'ORVALE_MODEL_SERVER=http://127.0.0.1:11434/v1 ORVALE_MODELS="*=your-model" ./orvale start'

const phrases: Record<Exclude<Language, 'other'>, Phrases> = {
  en: {
    locale: 'en-GB',
    threadProfile: (name, what, since) => `${name} is ${what}, in this journal since ${since}.`,
    threadTypes: {
      RELATIONSHIP: 'somebody in your life',
      INTEREST: 'a pursuit of yours',
      WORK: 'part of your work',
      HEALTH: 'a matter of your health',
    },
    yourRelation: (relation) => `your ${relation}`,
    foundInJournal: 'Your journal speaks of this:',
    closestMatches: 'This is the closest that I found:',
    nothingFound: 'I found nothing about this in your finished entries.',
    noEntry: (date) => `Your journal has nothing for ${date}.`,
    wroteOnDay: (date) => `This is what you wrote on ${date}:`,
    foundInChosenSources: 'This is in what you chose:',
    cannotTalk: `This copy of Orvale finds what you have written, but it can't talk with you without a language model. To let one on your own machine answer, start Orvale with its address: \`${NEEDS_MODEL}\``,
    getHelp:
      "This sounds serious, and I'm only a small program that searches your journal. If you might hurt yourself, please call your local emergency number or a crisis line now, or go to somebody you trust. You don't have to be alone with this.",
    comma: ', ',
    colon: ': ',
    quote: (text) => `“${text}”`,
    onDate: (date) => `On ${date}`,
    sameDay: 'The same day',
    nextDay: 'The next day',
    otherDays: 'Other days',
    month: 'A month',
    overview: (themes, days) => {
      const month = `this month of ${days === 1 ? 'one written day' : `${days} written days`}`
      if (!themes) return `Many small things make ${month}.`
      return `${themes} ${/,| and /.test(themes) ? 'run' : 'runs'} through ${month}.`
    },
    minorThemes: (themes) => `Beside them there is room for ${themes}.`,
    firstAndLastMoment: (first, last) => `It opens with “${first}” and closes with “${last}”.`,
    quoteFromTheMiddle: (quote) => `In between stands this: “${quote}”`,
  },
  de: {
    locale: 'de',
    threadProfile: (name, what, since) => `${name}: ${what}, in diesem Tagebuch seit ${since}.`,
    threadTypes: {
      RELATIONSHIP: 'ein Mensch in deinem Leben',
      INTEREST: 'etwas, dem du nachgehst',
      WORK: 'ein Teil deiner Arbeit',
      HEALTH: 'ein Thema deiner Gesundheit',
    },
    yourRelation: (relation) =>
      `${/(?:in|schwester|frau|tochter|mutter|tante|cousine|nichte|katze)$/.test(relation) ? 'deine' : 'dein'} ${relation.charAt(0).toUpperCase()}${relation.slice(1)}`,
    foundInJournal: 'Dein Tagebuch erzählt davon:',
    closestMatches: 'Das kommt dem am nächsten:',
    nothingFound: 'Dazu habe ich in deinen abgeschlossenen Einträgen nichts gefunden.',
    noEntry: (date) => `Für den ${date} steht nichts in deinem Tagebuch.`,
    wroteOnDay: (date) => `Das hast du am ${date} geschrieben:`,
    foundInChosenSources: 'Das steht in dem, was du ausgewählt hast:',
    cannotTalk: `Diese Ausgabe von Orvale findet, was du geschrieben hast, aber ohne ein Sprachmodell kann sie nicht mit dir reden. Damit eines auf deinem eigenen Rechner antwortet, starte Orvale mit seiner Adresse: \`${NEEDS_MODEL}\``,
    getHelp:
      'Das klingt ernst, und ich bin nur ein kleines Programm, das dein Tagebuch durchsucht. Wenn du daran denkst, dir etwas anzutun, ruf bitte jetzt den Notruf oder ein Krisentelefon an, oder geh zu jemandem, dem du vertraust. Du musst damit nicht allein sein.',
    comma: ', ',
    colon: ': ',
    quote: (text) => `„${text}“`,
    onDate: (date) => `Am ${date}`,
    sameDay: 'Am selben Tag',
    nextDay: 'Am nächsten Tag',
    otherDays: 'Andere Tage',
    month: 'Ein Monat',
    overview: (themes, days) =>
      `${themes ? `${themes} ziehen sich durch diesen Monat` : 'Viele kleine Dinge füllen diesen Monat'} mit ${days === 1 ? 'einem beschriebenen Tag' : `${days} beschriebenen Tagen`}.`,
    minorThemes: (themes) => `Daneben ist Platz für ${themes}.`,
    firstAndLastMoment: (first, last) => `Er beginnt mit „${first}“ und endet mit „${last}“.`,
    quoteFromTheMiddle: (quote) => `Dazwischen steht: „${quote}“`,
  },
  fr: {
    locale: 'fr',
    threadProfile: (name, what, since) => `${name} : ${what}, dans ce journal depuis le ${since}.`,
    threadTypes: {
      RELATIONSHIP: "quelqu'un dans ta vie",
      INTEREST: 'une de tes activités',
      WORK: 'une partie de ton travail',
      HEALTH: 'une question de santé',
    },
    yourRelation: (relation) =>
      `${/^(?:s(?:œ|oe)ur|femme|fille|copine|voisine|cousine|tante)$/.test(relation) ? 'ta' : 'ton'} ${relation}`,
    foundInJournal: 'Ton journal en parle :',
    closestMatches: "Voici ce que j'ai trouvé de plus proche :",
    nothingFound: "Je n'ai rien trouvé à ce sujet dans tes entrées terminées.",
    noEntry: (date) => `Ton journal n'a rien pour le ${date}.`,
    wroteOnDay: (date) => `Voici ce que tu as écrit le ${date} :`,
    foundInChosenSources: 'Voici ce que dit ce que tu as choisi :',
    cannotTalk: `Cette copie d'Orvale retrouve ce que tu as écrit, mais elle ne peut pas parler avec toi sans modèle de langage. Pour qu'un modèle sur ta propre machine réponde, lance Orvale avec son adresse : \`${NEEDS_MODEL}\``,
    getHelp:
      "Cela semble grave, et je ne suis qu'un petit programme qui cherche dans ton journal. Si tu risques de te faire du mal, appelle tout de suite les urgences ou une ligne d'écoute, ou va voir quelqu'un en qui tu as confiance. Tu n'as pas à porter cela sans aide.",
    comma: ', ',
    colon: ' : ',
    quote: (text) => `« ${text} »`,
    onDate: (date) => `Le ${date}`,
    sameDay: 'Le même jour',
    nextDay: 'Le lendemain',
    otherDays: "D'autres jours",
    month: 'Un mois',
    overview: (themes, days) =>
      `${themes ? `${themes} traversent ce mois` : 'Ce mois est fait de petites choses'}, en ${days} ${days === 1 ? 'jour écrit' : 'jours écrits'}.`,
    minorThemes: (themes) => `À côté, il reste de la place pour ${themes}.`,
    firstAndLastMoment: (first, last) => `Il s'ouvre sur « ${first} » et se ferme sur « ${last} ».`,
    quoteFromTheMiddle: (quote) => `Entre les deux, il y a ceci : « ${quote} »`,
  },
  zh: {
    locale: 'zh-CN',
    threadProfile: (name, what, since) => `${name}：${what}，${since} 起出现在这本日记里。`,
    threadTypes: { RELATIONSHIP: '你生活中的人', INTEREST: '你的爱好', WORK: '你的工作', HEALTH: '你的健康' },
    yourRelation: (relation) => `你的${relation}`,
    foundInJournal: '你的日记里提到过这件事：',
    closestMatches: '最接近的是：',
    nothingFound: '在你已完成的日记里没有找到相关的内容。',
    noEntry: (date) => `${date}没有日记。`,
    wroteOnDay: (date) => `${date}你写道：`,
    foundInChosenSources: '你选择的内容里写着：',
    cannotTalk: `这份 Orvale 能找到你写过的内容，但没有语言模型就不能和你聊天。要让自己电脑上的模型来回答，请用它的地址启动 Orvale：\`${NEEDS_MODEL}\``,
    getHelp:
      '这听起来很严重，而我只是一个搜索日记的程序。如果你有伤害自己的念头，请现在就拨打急救电话或心理援助热线，或者去找一个你信任的人。你不必独自承受。',
    comma: '，',
    colon: '：',
    quote: (text) => `“${text}”`,
    onDate: (date) => date,
    sameDay: '同一天',
    nextDay: '第二天',
    otherDays: '其他的日子',
    month: '一个月',
    overview: (themes, days) => `${themes ? `${themes}贯穿了这个月` : '这个月有许多小事'}，写了 ${days} 天。`,
    minorThemes: (themes) => `此外还有${themes}。`,
    firstAndLastMoment: (first, last) => `从“${first}”开始，到“${last}”结束。`,
    quoteFromTheMiddle: (quote) => `中间写着：“${quote}”`,
  },
}

export const phrasesFor = (language: Language) => phrases[language === 'other' ? 'en' : language]

/** Returns a date such as "4 January 2027". */
export const formatLongDate = (date: DayKey, language: Language) =>
  formatDate(date, language, { day: 'numeric', month: 'long', year: 'numeric' })

/** Returns a date such as "4 January". */
export const formatDayAndMonth = (date: DayKey, language: Language) =>
  formatDate(date, language, { day: 'numeric', month: 'long' })

function formatDate(date: DayKey, language: Language, options: Intl.DateTimeFormatOptions): string {
  const { locale } = phrasesFor(language)
  const formatted = new Date(`${date}T00:00:00Z`).toLocaleDateString(locale, { ...options, timeZone: 'UTC' })
  return language === 'fr' ? formatted.replace(/^1 /, '1er ') : formatted
}

export const formatList = (items: string[], language: Language) =>
  new Intl.ListFormat(phrasesFor(language).locale, { type: 'conjunction' }).format(items)

const THINGS =
  'cello|piano|guitar|violin|flute|saxophone|drums|choir|garden|allotment|bees|thesis|gym|knee|back|shoulder'
const PLACES =
  'library|project|museum|school|university|hospital|company|studio|theatre|exhibition|app|clinic|restaurant'
/** Matches names that need "the" within a sentence, such as "Cello" and "Linden library". */
const NAMES_WITH_ARTICLE = new RegExp(`^(?:${THINGS}|.+ (?:${PLACES}))$`, 'i')

/** Adds "the" to a thread's name if it needs one within a sentence: "Running, Petra and the Cello". */
export const withArticle = (name: string, language: Language) =>
  language === 'en' && NAMES_WITH_ARTICLE.test(name) ? `the ${name}` : name
