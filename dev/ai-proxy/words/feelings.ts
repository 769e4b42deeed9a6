import { Lexicon } from '../reading/lexicon.ts'

/**
 * Words that express feelings, in English, German, French and Chinese. The keys are the names that the program uses for
 * the feelings.
 */
const FEELINGS = {
  admiration: 'admire admired impressed in_awe bewundere bewundert beeindruckt admire impressionne 佩服 敬佩',
  amusement: 'laughed laughing giggled funny hilarious gelacht lachen lustig ri rigole drole 笑 好笑 有趣',
  anger: 'angry furious rage livid mad_at wütend wut zornig colere furieux furieuse 生气 愤怒 气死',
  annoyance:
    'annoyed annoying irritated fed_up argued genervt nervt geärgert gestritten agace agacee enerve enervee 烦 烦死 讨厌 吵架',
  approval: 'approve good_idea gute_idee bonne_idee 赞成',
  caring: 'worried_about look_after took_care kümmern gekümmert sorge_um prendre_soin 关心 照顾 担心她 担心他',
  confusion: 'confused puzzled lost_track verwirrt perplexe 困惑 迷茫',
  curiosity: 'curious wondered wonder neugierig gefragt_ob curieux curieuse 好奇',
  desire: 'longed longing yearn craving i_want wish_i sehnsucht wünsche_mir envie_de 渴望 好想',
  disappointment: 'disappointed disappointing let_down enttäuscht enttäuschend decu decue decevant 失望',
  disapproval: 'disapprove wrong_of_them unfair unmöglich injuste 不公平',
  disgust: 'disgusted disgusting gross revolting ekelhaft eklig degoute degoutee degoutant 恶心',
  embarrassment: 'embarrassed ashamed awkward blushed peinlich geschämt gene genee honte 尴尬 丢脸',
  excitement: 'excited thrilled can_t_wait aufgeregt gespannt freue_mich_auf excite excitee hate_de 激动 兴奋 期待',
  fear: 'afraid scared frightened terrified dread angst erschrocken fürchte peur effraye effrayee 害怕 恐惧 怕',
  gratitude: 'grateful thankful dankbar reconnaissant reconnaissante 感谢 感激',
  grief: 'grief grieving mourning mourn heartbroken trauer trauere deuil 悲痛 哀悼',
  joy: 'happy happiness happily joy delighted wonderful cheerful glücklich froh freude gefreut freue heureux heureuse joie content contente ravi ravie 开心 高兴 快乐 幸福',
  love: 'love loved in_love adore liebe verliebt aime amoureux amoureuse 爱 爱上',
  nervousness:
    'nervous anxious anxiety worried worry tense stressed nervös besorgt sorgen angespannt gestresst nerveux nerveuse inquiet inquiete stresse stressee 紧张 焦虑 担心',
  optimism: 'hopeful optimistic looking_forward hoffnung zuversichtlich optimiste espoir 希望 乐观',
  pride: 'proud pride stolz fier fiere fierte 骄傲 自豪',
  realization:
    'realised realized it_dawned understood_that noticed_that learned_that gemerkt begriffen mir_wurde_klar realise compris 意识到 明白了 发现自己',
  relief: 'relieved relief weight_off erleichtert erleichterung soulage soulagee soulagement 松了一口气 放心',
  remorse:
    'regret regretted guilty sorry_that felt_sorry i_m_sorry bereue schuldig schlechtes_gewissen regrette coupable 后悔 内疚',
  sadness:
    'sad sadness cried crying tears wept lonely miss_him miss_her miss_them miss_you i_miss missed_him missed_her unhappy traurig geweint einsam vermisse triste pleure seul seule manque 难过 伤心 哭 孤独 想念',
  surprise:
    'surprised startled astonished amazed unexpected überrascht erstaunt surpris surprise etonne etonnee 惊讶 没想到 吃惊',
}

export type Feeling = keyof typeof FEELINGS

export const feelingWords = new Lexicon(Object.entries(FEELINGS) as [Feeling, string][])

/** Words before a feeling that negate it, or say that it is only possible. */
export const negations = new Set(
  'not no never nobody without t hardly would if nicht kein keine keinen nie ohne ware pas sans jamais aucune serait 不 没 没有 别'.split(
    ' ',
  ),
)

/**
 * Pronouns that stand for the writer. `otherPronouns` stand for other people. Both show whose feeling a text describes:
 * it belongs to the last person who is mentioned before the feeling.
 */
export const writerPronouns = new Set('i me we us myself ich mich mir wir uns je j me m moi nous 我 我们'.split(' '))
export const otherPronouns = new Set(
  `he she they you him them who everyone everybody someone people er sie ihr ihm ihn ihnen du il elle ils elles lui leur tu vous
  他 她 他们 她们 你 大家`.split(/\s+/),
)
