import { Lexicon } from '../reading/lexicon.ts'
import { stemOf } from '../reading/text.ts'

/**
 * Groups of related words, so that a search for "doctor" also finds "the dentist". In English, German, French and
 * Chinese.
 */
const CONCEPTS = {
  sport:
    'sport exercise exercises training train sprint stretch fitness team trainer workout kilometres kilometers miles run running jog jogging swim swimming bike cycling gym climbing hike laufen joggen lauf schwimmen courir footing nager 运动 跑步 游泳 锻炼 健身',
  music:
    'music song songs sing sang singing scales melody tune instrument instruments practise practised practising rehearsal concert gig orchestra band viola flute drums metronome cello piano guitar violin choir sarabande musik lied klavier* gitarre* konzert musique chanson 音乐 唱歌 钢琴 吉他 演唱会',
  art: 'art draw drew drawing sketch museum gallery exhibition sculpture painting painted pottery kunst museum ausstellung zeichnen malen dessin musee exposition peinture 艺术 画画 博物馆 展览',
  photos: 'photo photos photograph photographs picture pictures camera selfie foto fotos bild bilder 照片 拍照',
  reading:
    'read reading book books novel library poem story author chapter buch bücher lesen gelesen roman bibliothek livre lire lu bibliotheque 书 看书 读书 小说 图书馆',
  films:
    'film films movie movies cinema series episode episodes netflix theatre play kino serie folge 电影 电视剧 看剧',
  plants:
    'plant planted plants seed seeds sow sowed tomato tomatoes vegetable vegetables flower flowers blossom soil compost harvest allotment garden gardening tree trees garten pflanzen blumen tomaten jardin fleurs plantes 花园 种花 植物',
  nature:
    'forest woods mountain mountains river lake sea beach coast walk walked hike hiking park canal outdoors wald berg see meer strand spaziergang foret montagne mer plage balade promenade 山 海边 公园 散步 爬山',
  food: 'cook cooked cooking bake baked bread soup dinner lunch breakfast supper brunch meal eat ate eating food cake kitchen restaurant pancakes curry pasta pizza recipe kochen gekocht essen gegessen kuchen frühstück abendessen restaurant cuisine diner dejeuner mange gateau 吃饭 做饭 火锅 晚饭 早饭 午饭 餐厅 蛋糕',
  drinks:
    'drink drinks drank wine beer pub bar coffee tea cafe hangover bier wein kaffee tee kneipe vin biere the_vert 喝酒 咖啡 茶 酒吧',
  travel:
    'travel travelled travelling trip journey flight plane airport train ferry ship boat hotel abroad holiday holidays vacation passport suitcase packed reise urlaub flug zug bahnhof koffer voyage vacances train avion valise 旅行 飞机 火车 酒店 出差 度假',
  transport:
    'bus car drove drive driving traffic bike bicycle tram metro subway late missed auto fahrrad stau voiture embouteillage 公交 地铁 开车 堵车',
  weather:
    'weather rain rained raining snow snowed frost sun sunny wind windy storm fog ice cloud clouds cold hot heat regen schnee sonne sturm kalt heiß pluie neige soleil froid chaud 天气 下雨 下雪 太阳 冷 热',
  home: 'home house flat apartment furniture sofa rent landlady landlord moved moving move tidy tidied cleaned cleaning laundry neighbour neighbours neighbor haus wohnung miete umzug umgezogen putzen maison appartement loyer demenagement menage 家 房子 搬家 打扫 房租',
  building:
    'build builder builders building site construction architect roof skylight stairs staircase plans plaster glaziers repair repaired fixed broken plumber baustelle dach treppe handwerker travaux toit 装修 修理',
  work: 'work worked working office job colleague colleagues boss manager meeting meetings deadline client clients team report presentation project contract email emails arbeit büro chef chefin kollege kollegin sitzung projekt travail bureau collegue reunion projet 工作 上班 公司 老板 同事 开会 项目 加班',
  career:
    'career salary promotion promoted resigned resign quit notice hired interview application applications fired laid_off new_job gehalt bewerbung vorstellungsgespräch kündigung gekündigt salaire entretien demission embauche 面试 辞职 升职 工资 找工作',
  school:
    'school exam exams test lesson lessons course class teacher teach teaching student students pupil pupils homework study studied studying university thesis degree schule prüfung unterricht kurs lehrer lehrerin uni studium ecole examen cours professeur etudes 学校 考试 老师 上课 学习 大学 论文',
  money:
    'money budget cost costs expensive pay paid price bank debt loan savings foundation fund funding grant donor tax taxes insurance bill bills geld teuer bezahlt rechnung steuer argent cher paye facture impots 钱 贵 花钱 贷款 工资',
  illness:
    'doctor hospital nurse operation surgery surgeon patient medicine medication treatment physiotherapist physiotherapy ill sick illness cold fever flu cough dentist teeth tooth appointment diagnosis vaccine health arzt ärztin krankenhaus krank erkältung fieber zahnarzt medecin hopital malade fievre dentiste sante 医生 医院 生病 感冒 发烧 牙医 手术',
  pain: 'pain painful hurt hurts ache aches headache migraine injury injured knee ankle shoulder leg foot hip calf physiotherapist toothache sore schmerz schmerzen verletzt knie rücken kopfschmerzen douleur mal blesse genou 疼 痛 受伤 膝盖 头痛',
  sleep:
    'sleep slept asleep awake insomnia nap tired exhausted dream dreamt dreamed nightmare bed night schlaf geschlafen schlief müde traum bett dormi dormir sommeil fatigue fatiguee reve 睡觉 睡眠 失眠 累 梦',
  mind: 'anxious anxiety worried worry worries stress stressed panic therapy therapist depressed depression overwhelmed burnout mood angst sorgen stress therapie angoisse inquiet stresse 焦虑 压力 担心 心理',
  joy: 'happy happiness joy glad proud pride wonderful great success celebrate celebrated excited laughed glücklich froh stolz freude gefeiert heureux heureuse fier fiere joie 开心 高兴 快乐 骄傲 庆祝',
  sadness:
    'sad sadness cried crying tears lonely alone miss missed unhappy traurig geweint einsam triste pleure seul seule 难过 哭 孤独 想念',
  family:
    'family mother mum mom mama father dad papa parents sister brother siblings daughter son children kids child grandmother grandma grandfather grandpa aunt uncle cousin familie mutter vater eltern schwester bruder tochter sohn kinder oma opa famille mere maman pere parents soeur frere fille fils enfants 家人 妈妈 爸爸 父母 姐姐 妹妹 哥哥 弟弟 孩子',
  baby: 'baby babies twins pregnancy pregnant expecting birth born midwife ultrasound schwanger geburt enceinte grossesse bebe naissance 怀孕 宝宝 出生',
  partner:
    'partner husband wife boyfriend girlfriend relationship wedding married marriage engaged engagement proposal anniversary date dating mann frau freund freundin hochzeit verheiratet verlobt mari femme copain copine mariage 老公 老婆 男朋友 女朋友 结婚 婚礼 约会',
  parting:
    'divorce divorced broke_up breakup split separated left_me trennung getrennt scheidung rupture separation divorce 分手 离婚',
  friends:
    'friend friends friendship guests party visit visited met catch_up freunde freundin besuch feier getroffen ami amis amie fete visite 朋友 聚会 见面',
  quarrel:
    'argue argued argument quarrel quarrelled fight fought angry furious shouted apologised apologized sorry conflict streit gestritten wütend entschuldigt dispute dispute colere excuse 吵架 生气 道歉',
  death:
    'death died dead dying funeral grave cemetery grief grieving mourning ashes tod gestorben beerdigung trauer friedhof mort morte decede enterrement deuil 去世 葬礼 死',
  celebration:
    'birthday christmas easter anniversary party present presents gift gifts cake geburtstag weihnachten geschenk anniversaire noel cadeau 生日 圣诞 礼物 春节 过年',
  pets: 'dog dogs puppy cat cats kitten pet pets vet horse hund katze tierarzt chien chat veterinaire 狗 猫 宠物',
  letters:
    'letter letters message messages text texted call called phone telephone rang postcard brief nachricht anruf angerufen telefoniert lettre appel appele telephone 电话 信 消息',
  clothes:
    'clothes dress shirt shoes jacket jumper coat trousers shopping shop bought kleid schuhe jacke einkaufen gekauft vetements robe chaussures courses achete 衣服 鞋 购物 买',
  faith: 'church prayer pray prayed god mass mosque temple faith kirche gebet gott eglise priere dieu 教堂 祈祷 寺庙',
  plans:
    'plan plans goal goals resolution resolutions future decide decided decision choice ziel ziele vorsatz zukunft entscheidung entschieden objectif avenir decision 计划 目标 未来 决定',
}

export type Concept = keyof typeof CONCEPTS

const lists = Object.entries(CONCEPTS) as [Concept, string][]
const toStems = (list: string) => list.replace(/[^\s_*]+/g, stemOf)
const wordLexicon = new Lexicon(lists)
const stemLexicon = new Lexicon(lists.map(([concept, list]) => [concept, toStems(list)] as const))

/**
 * Returns the concepts that the words of a text belong to. A word that isn't in a list is compared by its stem, so that
 * "arguing" counts as "argued".
 */
export function findConcepts(words: string[]): { label: Concept; wordIndex: number }[] {
  const foundByWord = [...wordLexicon.find(words)]
  const foundIndexes = new Set(foundByWord.map(({ wordIndex }) => wordIndex))
  const foundByStem = [...stemLexicon.find(words.map(stemOf))]
  return [...foundByWord, ...foundByStem.filter(({ wordIndex }) => !foundIndexes.has(wordIndex))]
}

/** Words that say nothing about the subject of a text or a question, because they can be in any of them. */
export const stopWords = new Set(
  `a an the and or but if of to in on at by for with from as is are was were be been being that which who whom whose what when where why
  how his her my mine our their its your this these those there here so than then too very just only also not no up out into about over
  i it he she we they you me him us them has have had do does did doing can could will would shall should may might must one some any all
  more most much many own same other again still ever never always often really say says said get got go goes went gone tell told know
  think thought find show give please anything something everything things thing time times day days today yesterday tomorrow last first
  week month year weeks months years t s m re ve ll d feel felt happened happen like journal wrote write written remember make makes
  see saw seen meet met well making made going lately recently ago since before after hi hello hey thanks thank ok okay please good advice help bit lot progress long look
  want wants weekend dead dying two three four five six
  summary summarize summarise sum overview recap describe zusammenfassung fasse fass zusammen beschreibe beschreib resume decris
  ich du er sie es wir ihr mein meine meinen meinem meiner dein deine der die das den dem des ein eine einen einem einer und oder aber
  nicht kein keine ist war sind waren bin habe hat hatte haben zu im in am an auf mit bei von vom fur uber um aus nach wie was wann wo wer
  warum dass als wenn auch noch schon sehr so mal doch mir mich dir dich sich uns zuletzt letzte letzten letztes gemacht hallo danke bitte
  heute gestern woche monat jahr tagebuch seit war's gesehen getroffen diese diesen letzter zeit geht ging passiert los
  zum zur beim ins erste ersten erstes tag welchem lange hab weißt kannst sagen
  vor davor mehr wochenende gute guten bist tagen zwei drei vier funf sechs
  je tu il elle on nous vous ils elles mon ma mes ton ta tes son sa ses le la les l un une des du de d et ou mais ne pas est sont ai as a
  bonjour merci aujourd hui hier semaine mois annee dernier derniere fait journal depuis ont avons suis etait dans sur avec pour par en au aux que qui quoi quand ou comment pourquoi ce cette ces c j m n s se y plus tres qu vas va vu vue derniers temps fois premier premiere chez quel jour
  passe ete eu sommes etais allais avant apres deja alle allee end salut bonsoir bonne journee jours deux trois quatre cinq
  我 你 他 她 它 我们 你们 他们 的 了 是 在 和 也 都 很 就 不 有 没 没有 吗 呢 吧 什么 怎么 哪 谁 这 那 一个 一 个 上 下 去 到 说 要 会 着 过
  把 给 对 跟 又 今天 昨天 时候 最近 样 总结 见 见到 上次 第一次 最后 一次 什么时候 天 是在 做了 一下
  上个 上周 周 周末 月 去年 今年 发生 过得 哪里 去了 我去 我在 我的 我想 不想 活了 死 你是 你好
  好 晚安 谢谢`.split(/\s+/),
)
