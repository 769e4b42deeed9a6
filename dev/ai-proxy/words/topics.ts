import type { Language } from '../reading/language.ts'
import { Lexicon } from '../reading/lexicon.ts'

/**
 * Something that people write about over months and years, such as a hobby, their health or a family member. It can
 * become a thread. `names` contains the thread's name in each language.
 */
export interface Topic {
  type: 'INTEREST' | 'HEALTH' | 'WORK' | 'RELATIONSHIP'
  names: Partial<Record<Language, string>>
  /** The single words that mention the topic, without phrases and patterns. They are used to search the journal. */
  words: string[]
}

const TOPICS = `
INTEREST
en Running: run runs ran running runner jog jogs jogging jogged parkrun half_marathon marathon
de Laufen: laufen joggen gejoggt jogge laufrunde lauftraining halbmarathon marathon gelaufen
fr Course à pied: courir couru footing jogging marathon semi-marathon
zh 跑步: 跑步 慢跑 晨跑 夜跑 马拉松

INTEREST
en Cycling: cycle cycled cycling cyclist bike_ride biked biking
de Radfahren: radfahren radtour fahrradtour rennrad geradelt
fr Vélo: velo cyclisme
zh 骑车: 骑车 骑行 自行车

INTEREST
en Swimming: swim swims swam swimming swimmer lengths
de Schwimmen: schwimmen geschwommen schwamm schwimmbad bahnen
fr Natation: nager nage natation piscine
zh 游泳: 游泳

INTEREST
en Climbing: climbing bouldering belay climbing_wall climbing_gym
de Klettern: klettern geklettert bouldern gebouldert kletterhalle
fr Escalade: escalade grimper
zh 攀岩: 攀岩

INTEREST
en Hiking: hike hikes hiked hiking hikers
de Wandern: wandern gewandert wanderung
fr Randonnée: randonnee randonnees
zh 徒步: 徒步 爬山

INTEREST
en Football: football soccer goalkeeper
de Fußball: fußball fussball
fr Football: football
zh 足球: 足球 踢球

INTEREST
en Tennis: tennis
zh 网球: 网球

INTEREST
en Badminton: badminton
zh 羽毛球: 羽毛球

INTEREST
en Basketball: basketball
zh 篮球: 篮球

INTEREST
en Skiing: ski skied skiing snowboarding slopes
de Skifahren: skifahren ski skitour
fr Ski: ski skier
zh 滑雪: 滑雪

INTEREST
en Surfing: surfing surfed surfboard
en Sailing: sail sailed sailing regatta
de Segeln: segeln gesegelt

INTEREST
en Dancing: dance danced dancing salsa tango ballet
de Tanzen: tanzen getanzt tanzkurs salsa tango
fr Danse: danse danser salsa tango
zh 跳舞: 跳舞 舞蹈

INTEREST
en Chess: chess
de Schach: schach schachclub
fr Échecs: echecs
zh 下棋: 下棋 象棋 围棋

INTEREST
en Board games: board_game board_games dungeons
de Brettspiele: brettspiel brettspiele
fr Jeux de société: jeux_de_societe

INTEREST
en Piano: piano pianist
de Klavier: klavier*
fr Piano: piano
zh 钢琴: 钢琴

INTEREST
en Cello: cello
de Cello: cello
fr Violoncelle: violoncelle
zh 大提琴: 大提琴

INTEREST
en Guitar: guitar guitars
de Gitarre: gitarre*
fr Guitare: guitare
zh 吉他: 吉他

INTEREST
en Violin: violin
de Geige: geige geigen* violine
fr Violon: violon
zh 小提琴: 小提琴

INTEREST
en Flute: flute
en Saxophone: saxophone sax
en Drums: drums drumming
de Schlagzeug: schlagzeug

INTEREST
en Choir: choir
de Chor: chor chorprobe
fr Chorale: chorale
zh 合唱团: 合唱团

INTEREST
en Singing: singing_lesson singing_lessons singing_teacher
de Singen: gesangsunterricht gesangsstunde

INTEREST
en Painting: watercolour watercolours watercolor painting_class easel oil_paints
de Malen: malen malkurs aquarell*
fr Peinture: peinture aquarelle
zh 画画: 画画 水彩 油画

INTEREST
en Drawing: drawing_class life_drawing sketchbook
de Zeichnen: zeichenkurs skizzenbuch
fr Dessin: dessin

INTEREST
en Pottery: pottery ceramics kiln
de Töpfern: topfern topferkurs getopfert
fr Poterie: poterie ceramique
zh 陶艺: 陶艺

INTEREST
en Photography: photography darkroom
de Fotografie: fotografieren fotografie
fr Photographie: photographie
zh 摄影: 摄影

INTEREST
en Knitting: knit knits knitted knitting crochet
de Stricken: stricken gestrickt hakeln
fr Tricot: tricot tricoter
zh 织毛衣: 织毛衣

INTEREST
en Sewing: sewing sewed sewing_machine
de Nähen: nahen genaht nahmaschine
fr Couture: couture

INTEREST
en Woodworking: woodworking woodwork workbench carpentry
de Tischlern: tischlern werkbank

INTEREST
en Baking: baking sourdough
de Backen: backen gebacken sauerteig
fr Pâtisserie: patisserie levain
zh 烘焙: 烘焙

INTEREST
en Gardening: garden gardening greenhouse vegetable_patch flowerbed flowerbeds
de Garten: garten gartenarbeit gartnern gewachshaus beete
fr Jardin: jardin jardiner jardinage potager
zh 花园: 花园 种菜

INTEREST
en Allotment: allotment allotments
de Schrebergarten: schrebergarten kleingarten

INTEREST
en Bees: beehive beehives beekeeping bees hives
de Imkern: imkern bienenstock bienen

INTEREST
en Birdwatching: birdwatching birding binoculars
de Vögel beobachten: vogelbeobachtung fernglas

INTEREST
en Fishing: fishing_rod fishing_trip went_fishing
de Angeln: angeln geangelt

INTEREST
en Spanish: spanish_class spanish_lesson spanish_lessons learning_spanish
de Spanisch: spanischkurs spanisch
fr Espagnol: cours_d_espagnol espagnol
zh 西班牙语: 西班牙语

INTEREST
en French: french_class french_lesson french_lessons learning_french
de Französisch: franzosischkurs franzosisch

INTEREST
en German: german_class german_lesson german_lessons learning_german
fr Allemand: cours_d_allemand

INTEREST
en Japanese: japanese_class japanese_lesson japanese_lessons learning_japanese
zh 日语: 日语

INTEREST
en English: english_class english_lesson english_lessons learning_english
de Englisch: englischkurs
fr Anglais: cours_d_anglais
zh 英语: 英语

INTEREST
en Writing: my_novel my_manuscript short_story poetry writing_group
de Schreiben: mein_roman meinem_roman manuskript schreibgruppe
fr Écriture: mon_roman manuscrit
zh 写作: 写作 写小说

INTEREST
en Podcast: podcast podcasts
en Book club: book_club
de Lesekreis: lesekreis buchclub
fr Club de lecture: club_de_lecture
zh 读书会: 读书会

INTEREST
en Driving lessons: driving_lesson driving_lessons driving_test driving_instructor
de Führerschein: fahrschule fahrstunde fahrstunden fuhrerschein
fr Permis de conduire: permis_de_conduire auto-ecole
zh 学车: 学车 驾照 驾校

HEALTH
en Yoga: yoga pilates
de Yoga: yoga pilates yogakurs
fr Yoga: yoga pilates
zh 瑜伽: 瑜伽

HEALTH
en Gym: gym workout workouts deadlift squats weightlifting
de Fitness: fitnessstudio krafttraining hanteln
fr Musculation: musculation salle_de_sport
zh 健身: 健身 健身房

HEALTH
en Meditation: meditate meditated meditation
de Meditation: meditation meditiert meditieren
fr Méditation: meditation mediter medite
zh 冥想: 冥想 打坐

HEALTH
en Sleep: sleep slept sleepless fall_asleep insomnia awake
de Schlaf: schlaf geschlafen schlief schlafen einschlafen schlaflos wach
fr Sommeil: sommeil dormi dormir insomnie
zh 睡眠: 睡眠 失眠 睡着 没睡好

HEALTH
en Therapy: therapy therapist counselling counsellor counselor
de Therapie: therapie therapeut therapeutin
fr Thérapie: therapie psy therapeute
zh 心理咨询: 心理咨询 咨询师

HEALTH
en Migraine: migraine migraines headache headaches
de Migräne: migrane kopfschmerzen kopfweh
fr Migraine: migraine migraines mal_de_tete
zh 头痛: 头痛 头疼 偏头痛

HEALTH
en Knee: knee knees
de Knie: knie knieschmerzen
fr Genou: genou genoux
zh 膝盖: 膝盖

HEALTH
en Back pain: back_pain backache my_back sciatica
de Rücken: rucken ruckenschmerzen hexenschuss
fr Mal de dos: mal_de_dos mal_au_dos
zh 腰痛: 腰痛 腰疼 背痛

HEALTH
en Shoulder pain: shoulder_pain my_shoulder
de Schulter: schulter schulterschmerzen

HEALTH
en Asthma: asthma inhaler
de Asthma: asthma
en Hay fever: hay_fever pollen
de Heuschnupfen: heuschnupfen pollen
fr Allergies: allergie allergies pollen
zh 过敏: 过敏

HEALTH
en Diabetes: diabetes insulin blood_sugar
de Diabetes: diabetes insulin blutzucker
zh 糖尿病: 糖尿病 血糖

HEALTH
en Pregnancy: pregnancy pregnant midwife ultrasound
de Schwangerschaft: schwanger schwangerschaft hebamme ultraschall
fr Grossesse: enceinte grossesse sage-femme echographie
zh 怀孕: 怀孕 产检

HEALTH
en Smoking: cigarette cigarettes smoking nicotine
de Rauchen: zigarette zigaretten rauchen
fr Fumer: cigarette cigarettes fumer
zh 戒烟: 戒烟

WORK
en Thesis: thesis dissertation
de Abschlussarbeit: masterarbeit bachelorarbeit doktorarbeit dissertation
fr Thèse: ma_these doctorat memoire_de_master
zh 论文: 论文

WORK
en University: university lecture lectures seminar seminars
de Studium: uni universitat vorlesung vorlesungen seminar
fr Université: universite fac amphi
zh 大学: 大学

RELATIONSHIP
en Mum: mum mummy mom mommy mother mama
de Mama: mama mutter mutti
fr Maman: maman ma_mere
zh 妈妈: 妈妈 我妈 母亲

RELATIONSHIP
en Dad: dad daddy father papa
de Papa: papa vater vati
fr Papa: papa mon_pere
zh 爸爸: 爸爸 我爸 父亲

RELATIONSHIP
en Grandma: grandma gran granny nana grandmother
de Oma: oma großmutter
fr Mamie: mamie grand-mere
zh 奶奶: 奶奶
zh 外婆: 外婆 姥姥

RELATIONSHIP
en Grandpa: grandpa grandad granddad grandfather
de Opa: opa großvater
fr Papi: papi grand-pere
zh 爷爷: 爷爷
zh 外公: 外公 姥爷
`

/** Phrases that contain a word of a topic, but aren't about it, such as "ran out of". */
const IDIOMS = `
run_for_the ran_for_the ran_down_to ran_up_to run_out ran_out running_out run_into ran_into running_late ran_late run_away ran_away long_run run_over ran_over
running_water running_nose runny_nose run_errands ran_errands running_errands run_a_bath ran_a_bath run_by ran_by
up_and_running dry_run cycle_of garden_centre father_christmas mother_tongue mother_in_law father_in_law
gut_gelaufen besser_gelaufen schlecht_gelaufen schief_gelaufen es_gelaufen schlittschuh_gelaufen
`

const LINE = /^(?<language>en|de|fr|zh) (?<name>[^:]+): (?<words>.+)$/

/**
 * Parses the list of topics. Each paragraph begins with a type, and each line has the words of one language. A second
 * line in the same language begins a new topic, so that a small topic needs no paragraph of its own.
 */
function parseTopicLines(): [Topic, string][] {
  const wordsByTopic: [Topic, string][] = []
  for (const paragraph of TOPICS.trim().split('\n\n')) {
    const [type, ...lines] = paragraph.split('\n')
    const createTopic = (): Topic => ({ type: type as Topic['type'], names: {}, words: [] })
    let topic = createTopic()
    for (const line of lines) {
      const { language = '', name, words = '' } = line.match(LINE)?.groups ?? {}
      const isNextTopic = language in topic.names
      if (isNextTopic) topic = createTopic()
      topic.names[language as Language] = name
      topic.words.push(...words.split(' ').filter(isSingleWord))
      wordsByTopic.push([topic, words])
    }
  }
  return wordsByTopic
}

const isSingleWord = (entry: string) => !/[_*-]/.test(entry)

const NUMBER_WORDS =
  'two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen eighteen twenty'
const NUMBERS = [...NUMBER_WORDS.split(' '), ...Array.from({ length: 42 }, (_, index) => String(index + 1))]
const DISTANCES = NUMBERS.flatMap((number) =>
  ['kilometres', 'kilometers', 'km', 'k'].map((unit) => `${number}_${unit}`),
).join(' ')

/**
 * Stands for a distance such as "six kilometres". `findTopics` replaces it with the topic of running, unless the text
 * also mentions a bicycle or a hike, for example.
 */
export const distanceTopic: Topic = { type: 'INTEREST', names: {}, words: [] }

export const topicLexicon = new Lexicon<Topic | null>([
  ...parseTopicLines(),
  [null, IDIOMS],
  [distanceTopic, `${DISTANCES} 5k 10k`],
])
