import { Lexicon } from '../reading/lexicon.ts'

/**
 * Words that show what an event means, such as a decision, a beginning or an ending. In English, German, French and
 * Chinese.
 */
const EVENT_TAGS = {
  decision:
    'decided decide decision chose made_up_my_mind said_yes said_no accepted signed entschieden entschlossen entscheidung beschlossen zugesagt decide decidee decision choisi accepte 决定 选择了 答应了',
  firstTime:
    'first first_time never_before erste ersten erster erstes erstmals zum_ersten_mal premier premiere premiere_fois 第一次 第一天 首次',
  lastTime:
    'last_day last_time final_day farewell goodbye letzter_tag letztes_mal abschied dernier_jour derniere_fois adieu 最后一次 最后一天 告别',
  birthOrDeath:
    'born birth died dead death funeral passed_away geboren geburt gestorben tod beerdigung est_ne est_nee naissance mort morte decede enterrement 出生 去世 葬礼 离世',

  beginning:
    'began begin started start_of signed_up joined first_day first_lesson first_run first_session first_time moved_in begonnen angefangen angemeldet erster_tag erste_stunde zum_ersten_mal commence inscrit inscrite premier_jour premiere_fois 开始 报名 第一次 第一天',
  milestone:
    'passed passed_my finished completed won achieved reached personal_best promoted engaged graduated bestanden geschafft gewonnen erreicht bestzeit befördert verlobt reussi gagne atteint fini termine promue promu 完成 通过 考上 赢了 升职 毕业',
  setback:
    'worse injured injury failed cancelled canceled rejected relapse broke_down hurts_again gave_up schlimmer verletzt durchgefallen abgesagt abgelehnt rückfall pire blesse blessee echoue annule refuse rechute 更糟 受伤 失败 取消 被拒',
  ending:
    'quit resigned broke_up split_up ended last_day handed_in_her_notice handed_in_my_notice gave_notice moved_out gekündigt getrennt aufgehört beendet letzter_tag démissionné quitte rompu arrete dernier_jour 辞职 分手 结束 放弃了',
  realization:
    'realised realized understood it_dawned noticed_that learned_that now_i_know gemerkt begriffen verstanden mir_wurde_klar erkannt compris realise 意识到 明白了 懂了',
  review:
    'looking_back this_year the_whole_year so_far over_the_years in_the_past_year rückblick zurückblickend bisher dieses_jahr bilan avec_le_recul cette_annee 回顾 这一年 回头看',

  lasting:
    'lesson lessons practice practise practised practised practiced practising practicing training rehearsal course class classes every weekly daily again season since still usual regular routine *stunde *unterricht *training übe üben geübt *probe *kurs jeden jede wieder seit immer wöchentlich cours leçon entrainement repetition chaque encore depuis toujours *课 练习 训练 每天 每周 又 一直 坚持',
}

type EventTag = keyof typeof EVENT_TAGS

const eventTagLexicon = new Lexicon(Object.entries(EVENT_TAGS) as [EventTag, string][])

export const findEventTags = (text: string): Set<EventTag> => eventTagLexicon.labelsIn(text)

const thoughtWords = new Lexicon([
  [
    true,
    `know knew thought think realised realized learned afraid want wanted miss missed never decided proud understood noticed felt feel
    promise promised wish hope remember forget_this glad weiß wusste dachte denke gemerkt gelernt will vermisse nie verstanden fühle
    gefühlt hoffe wünsche sais savais pensais pense realise appris veux jamais compris sens ressenti espère 觉得 知道 明白 希望 想起 从来
    意识到 原来 记住`,
  ],
])
export const expressesThought = (text: string) => thoughtWords.matches(text)

const imageWords = new Lexicon([
  [
    true,
    'photo photos photograph picture pictures selfie camera foto fotos bild bilder fotografiert photo photos appareil 照片 拍照 合影 拍了',
  ],
])
export const mentionsImage = (text: string) => imageWords.matches(text)
