/**
 * The most common words of each language, which show in what language a text is written. The list also contains
 * languages that this service can't analyse. Otherwise a Polish text could be taken for English, because "i" means
 * "and" in Polish.
 */
export const commonWords = {
  en: `i me my we in the and with is was it had of to she he for at that this not but so am are were be been have has him her they them his our your
    you from on as all who what when why how can could would will did do don didn t s ll ve just still very too never always again
    today tonight yesterday tomorrow because about after before love hate feel felt want need think know there one some no more
    for then out up by into only over other work home day night week time`,
  de: `ich und der die das ist war mit nicht wir ein eine einen auf habe den dem zu es mein meine im am heute so an in von für er sie
    mir mich hat haben bin sind wie aber noch wieder nach beim zum zur war waren gestern vom unser unsere meinen guten hier
    was wer wann wo warum über dir dich dein deine bist hast kannst weißt kennst machst magst findest denkst glaubst verstehst hallo danke`,
  fr: `je j le la l les et des est une un mon ma mes avec nous pas dans ai que du de au pour il elle ce en on a d c m ne suis sur mais
    très qui moi toi ton quand comment pourquoi où bonjour merci bonsoir hier avant semaine veux quel qu es ça va`,
  es: `el la los las de que y en un una con no mi me se por para es fue muy hoy he lo al del su yo como más pero ayer esta está mis nos`,
  it: `il lo la i gli le di che e un una con non mi per sono ho ha mia mio miei al alla del della dei oggi ieri più ma da era è abbiamo`,
  ca: `i el la els les de que amb un una no em he va per avui ahir és meu meva`,
  pt: `o a os as um uma de que e ou com não me meu minha eu foi hoje para por no na do da muito em ontem à ao é estava`,
  nl: `de het een en van ik is niet met was mijn we naar dat op te in vandaag heb ben er ook maar gisteren hebben had of aan om voor`,
  pl: `i w na z się nie to jest do ze mnie o mi dziś dzisiaj było był była po mam mój moja wczoraj czy jak że ale za co`,
  cs: `a v na s se to je jsem i do ze mi byl byla bylo dnes včera ale že můj moje ne po jsme`,
  hr: `i u na s sa se da je sam to nije do mi bio bila danas jučer ali moj moja za smo od`,
  sv: `jag och att det är en ett på med inte som för min vi i idag var har hade till av men så igår mig`,
  da: `jeg og at det er en et på med ikke som for min vi i dag var har havde hadde til af av men så går mig meg`,
  ro: `și am în o la cu un nu este mi de pe a fost azi ieri să mea meu dar că mai`,
  tr: `ve bir bu çok ile için ben da de bugün dün benim ama ne gibi`,
  vi: `tôi và là của không một hôm nay có đi ở với rất chúng đã cho`,
}

/**
 * The common words of all languages that this service can't analyse. A label in these languages can't end with such a
 * word.
 */
export const commonWordsOfOtherLanguages = Object.entries(commonWords)
  .filter(([language]) => !['en', 'de', 'fr'].includes(language))
  .map(([, words]) => words)
  .join(' ')
