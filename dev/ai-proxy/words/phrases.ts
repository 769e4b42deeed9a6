import type { DayKey } from '#shared/day-key.ts'
import type { Language } from '../reading/language.ts'

/** The few sentences that the service adds to the writer's own words, in the language of the journal. */
export interface Phrases {
  locale: string
  profile: (name: string, what: string, since: DayKey) => string
  kinds: Record<string, string>
  yours: (relation: string) => string

  found: string
  closest: string
  nothing: string
  noEntry: (date: string) => string
  wrote: (date: string) => string
  fromSources: string
  cannotTalk: string
  /** Says that safety comes first, and where there is help. */
  getHelp: string

  comma: string
  colon: string
  quote: (text: string) => string
  on: (date: string) => string
  sameDay: string
  nextDay: string
  otherDays: string
  month: string
  /** `themes` is empty where a month has none. */
  overview: (themes: string, days: number) => string
  beside: (themes: string) => string
  fromTo: (first: string, last: string) => string
  amid: (quote: string) => string
}

const NEEDS_MODEL = 'ORVALE_MODEL_SERVER=http://127.0.0.1:11434/v1 ORVALE_MODELS="*=your-model" ./orvale start'

const phrases: Record<Exclude<Language, 'other'>, Phrases> = {
  en: {
    locale: 'en-GB',
    profile: (name, what, since) => `${name} is ${what}, in this journal since ${since}.`,
    kinds: {
      RELATIONSHIP: 'somebody in your life',
      INTEREST: 'a pursuit of yours',
      WORK: 'part of your work',
      HEALTH: 'a matter of your health',
    },
    yours: (relation) => `your ${relation}`,
    found: 'Your journal speaks of this:',
    closest: 'This is the closest that I found:',
    nothing: 'I found nothing about this in your finished entries.',
    noEntry: (date) => `Your journal has nothing for ${date}.`,
    wrote: (date) => `This is what you wrote on ${date}:`,
    fromSources: 'This is in what you chose:',
    cannotTalk: `This copy of Orvale finds what you have written, but it can't talk with you without a language model. To let one on your own machine answer, start Orvale with its address: \`${NEEDS_MODEL}\``,
    getHelp:
      "This sounds serious, and I'm only a small program that searches your journal. If you might hurt yourself, please call your local emergency number or a crisis line now, or go to somebody you trust. You don't have to be alone with this.",
    comma: ', ',
    colon: ': ',
    quote: (text) => `“${text}”`,
    on: (date) => `On ${date}`,
    sameDay: 'The same day',
    nextDay: 'The next day',
    otherDays: 'Other days',
    month: 'A month',
    overview: (themes, days) => {
      const month = `this month of ${days === 1 ? 'one written day' : `${days} written days`}`
      if (!themes) return `Many small things make ${month}.`
      return `${themes} ${/,| and /.test(themes) ? 'run' : 'runs'} through ${month}.`
    },
    beside: (themes) => `Beside them there is room for ${themes}.`,
    fromTo: (first, last) => `It opens with “${first}” and closes with “${last}”.`,
    amid: (quote) => `In between stands this: “${quote}”`,
  },
  de: {
    locale: 'de',
    profile: (name, what, since) => `${name}: ${what}, in diesem Tagebuch seit ${since}.`,
    kinds: {
      RELATIONSHIP: 'ein Mensch in deinem Leben',
      INTEREST: 'etwas, dem du nachgehst',
      WORK: 'ein Teil deiner Arbeit',
      HEALTH: 'ein Thema deiner Gesundheit',
    },
    yours: (relation) =>
      `${/(?:in|schwester|frau|tochter|mutter|tante|cousine|nichte|katze)$/.test(relation) ? 'deine' : 'dein'} ${relation.charAt(0).toUpperCase()}${relation.slice(1)}`,
    found: 'Dein Tagebuch erzählt davon:',
    closest: 'Das kommt dem am nächsten:',
    nothing: 'Dazu habe ich in deinen abgeschlossenen Einträgen nichts gefunden.',
    noEntry: (date) => `Für den ${date} steht nichts in deinem Tagebuch.`,
    wrote: (date) => `Das hast du am ${date} geschrieben:`,
    fromSources: 'Das steht in dem, was du ausgewählt hast:',
    cannotTalk: `Diese Ausgabe von Orvale findet, was du geschrieben hast, aber ohne ein Sprachmodell kann sie nicht mit dir reden. Damit eines auf deinem eigenen Rechner antwortet, starte Orvale mit seiner Adresse: \`${NEEDS_MODEL}\``,
    getHelp:
      'Das klingt ernst, und ich bin nur ein kleines Programm, das dein Tagebuch durchsucht. Wenn du daran denkst, dir etwas anzutun, ruf bitte jetzt den Notruf oder ein Krisentelefon an, oder geh zu jemandem, dem du vertraust. Du musst damit nicht allein sein.',
    comma: ', ',
    colon: ': ',
    quote: (text) => `„${text}“`,
    on: (date) => `Am ${date}`,
    sameDay: 'Am selben Tag',
    nextDay: 'Am nächsten Tag',
    otherDays: 'Andere Tage',
    month: 'Ein Monat',
    overview: (themes, days) =>
      `${themes ? `${themes} ziehen sich durch diesen Monat` : 'Viele kleine Dinge füllen diesen Monat'} mit ${days === 1 ? 'einem beschriebenen Tag' : `${days} beschriebenen Tagen`}.`,
    beside: (themes) => `Daneben ist Platz für ${themes}.`,
    fromTo: (first, last) => `Er beginnt mit „${first}“ und endet mit „${last}“.`,
    amid: (quote) => `Dazwischen steht: „${quote}“`,
  },
  fr: {
    locale: 'fr',
    profile: (name, what, since) => `${name} : ${what}, dans ce journal depuis le ${since}.`,
    kinds: {
      RELATIONSHIP: "quelqu'un dans ta vie",
      INTEREST: 'une de tes activités',
      WORK: 'une partie de ton travail',
      HEALTH: 'une question de santé',
    },
    yours: (relation) =>
      `${/^(?:s(?:œ|oe)ur|femme|fille|copine|voisine|cousine|tante)$/.test(relation) ? 'ta' : 'ton'} ${relation}`,
    found: 'Ton journal en parle :',
    closest: "Voici ce que j'ai trouvé de plus proche :",
    nothing: "Je n'ai rien trouvé à ce sujet dans tes entrées terminées.",
    noEntry: (date) => `Ton journal n'a rien pour le ${date}.`,
    wrote: (date) => `Voici ce que tu as écrit le ${date} :`,
    fromSources: 'Voici ce que dit ce que tu as choisi :',
    cannotTalk: `Cette copie d'Orvale retrouve ce que tu as écrit, mais elle ne peut pas parler avec toi sans modèle de langage. Pour qu'un modèle sur ta propre machine réponde, lance Orvale avec son adresse : \`${NEEDS_MODEL}\``,
    getHelp:
      "Cela semble grave, et je ne suis qu'un petit programme qui cherche dans ton journal. Si tu risques de te faire du mal, appelle tout de suite les urgences ou une ligne d'écoute, ou va voir quelqu'un en qui tu as confiance. Tu n'as pas à porter cela sans aide.",
    comma: ', ',
    colon: ' : ',
    quote: (text) => `« ${text} »`,
    on: (date) => `Le ${date}`,
    sameDay: 'Le même jour',
    nextDay: 'Le lendemain',
    otherDays: "D'autres jours",
    month: 'Un mois',
    overview: (themes, days) =>
      `${themes ? `${themes} traversent ce mois` : 'Ce mois est fait de petites choses'}, en ${days} ${days === 1 ? 'jour écrit' : 'jours écrits'}.`,
    beside: (themes) => `À côté, il reste de la place pour ${themes}.`,
    fromTo: (first, last) => `Il s'ouvre sur « ${first} » et se ferme sur « ${last} ».`,
    amid: (quote) => `Entre les deux, il y a ceci : « ${quote} »`,
  },
  zh: {
    locale: 'zh-CN',
    profile: (name, what, since) => `${name}：${what}，${since} 起出现在这本日记里。`,
    kinds: { RELATIONSHIP: '你生活中的人', INTEREST: '你的爱好', WORK: '你的工作', HEALTH: '你的健康' },
    yours: (relation) => `你的${relation}`,
    found: '你的日记里提到过这件事：',
    closest: '最接近的是：',
    nothing: '在你已完成的日记里没有找到相关的内容。',
    noEntry: (date) => `${date}没有日记。`,
    wrote: (date) => `${date}你写道：`,
    fromSources: '你选择的内容里写着：',
    cannotTalk: `这份 Orvale 能找到你写过的内容，但没有语言模型就不能和你聊天。要让自己电脑上的模型来回答，请用它的地址启动 Orvale：\`${NEEDS_MODEL}\``,
    getHelp:
      '这听起来很严重，而我只是一个搜索日记的程序。如果你有伤害自己的念头，请现在就拨打急救电话或心理援助热线，或者去找一个你信任的人。你不必独自承受。',
    comma: '，',
    colon: '：',
    quote: (text) => `“${text}”`,
    on: (date) => date,
    sameDay: '同一天',
    nextDay: '第二天',
    otherDays: '其他的日子',
    month: '一个月',
    overview: (themes, days) => `${themes ? `${themes}贯穿了这个月` : '这个月有许多小事'}，写了 ${days} 天。`,
    beside: (themes) => `此外还有${themes}。`,
    fromTo: (first, last) => `从“${first}”开始，到“${last}”结束。`,
    amid: (quote) => `中间写着：“${quote}”`,
  },
}

export const phrasesFor = (language: Language) => phrases[language === 'other' ? 'en' : language]

export function longDate(date: DayKey, language: Language, hasYear = true): string {
  const written = new Date(`${date}T00:00:00Z`).toLocaleDateString(phrasesFor(language).locale, {
    day: 'numeric',
    month: 'long',
    year: hasYear ? 'numeric' : undefined,
    timeZone: 'UTC',
  })
  return language === 'fr' ? written.replace(/^1 /, '1er ') : written
}

export const listed = (items: string[], language: Language) =>
  new Intl.ListFormat(phrasesFor(language).locale, { type: 'conjunction' }).format(items)

const WITH_ARTICLE =
  /^(?:cello|piano|guitar|violin|flute|saxophone|drums|choir|garden|allotment|bees|thesis|gym|knee|back|shoulder|.+ (?:library|project|museum|school|university|hospital|company|studio|theatre|exhibition|app|clinic|restaurant))$/i

/** "Running, Petra and the Cello" */
export const withArticle = (name: string, language: Language) =>
  language === 'en' && WITH_ARTICLE.test(name) ? `the ${name}` : name
