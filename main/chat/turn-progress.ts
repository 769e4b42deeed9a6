/** What a reply has done so far, as whoever waits for it is shown. */

import type { ReflectionActivityItem, ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import type { ReplyProgress } from './reply.ts'

/** The work of summing up older turns is shown like a tool. */
const SUMMARY = { id: '__summary__', name: '__summary__' }

type Change = Partial<ReflectionTurnSnapshot>

/** Turns each report of a reply into a change of its state. `isText` says that nothing but the text has grown. */
export function followReply(
  getState: () => ReflectionTurnSnapshot,
  change: (change: Change, isText?: boolean) => void,
): ReplyProgress {
  let currentCallId = ''

  const startTool = ({ id, name }: { id: string; name: string }) => {
    const { activeTools, activity } = getState()
    if (activeTools.some((tool) => tool.id === id)) return
    change({
      activeTools: [...activeTools, { id, name }],
      activity: [...activity, { id, type: 'tool', name, status: 'running' }],
    })
  }
  const endTool = ({ id }: { id: string }) => {
    const { activeTools, activity } = getState()
    change({
      activeTools: activeTools.filter((tool) => tool.id !== id),
      activity: replaceNewest(activity, id, (item) => (item.type === 'tool' ? { ...item, status: 'completed' } : item)),
    })
  }

  return {
    onCallStart({ id }) {
      currentCallId = id
      change({ activity: [...getState().activity, { id, type: 'commentary', content: '' }] })
    },
    onTextDelta(text, citations) {
      const { status, activity, citations: before } = getState()
      const isText = status === 'streaming' && citations === before
      const grown = replaceNewest(activity, currentCallId, (item) =>
        item.type === 'commentary' ? { ...item, content: item.content + text } : item,
      )
      change({ status: 'streaming', citations, activity: grown }, isText)
    },
    onCallDone({ id, kind, content }) {
      const { activity } = getState()
      const isShown = kind === 'activity' && content.trim() !== ''
      const settled = replaceNewest(activity, id, () => (isShown ? { id, type: 'commentary', content } : null))
      change({ activity: settled, ...(kind === 'answer' && { content }) })
    },
    onToolCallStart: startTool,
    onToolCallDone: endTool,
    onCompactionStart: () => startTool(SUMMARY),
    onCompactionDone: () => endTool(SUMMARY),
  }
}

/** Some models number their tool calls anew each time, so that an id can stand for several. The newest is meant. */
function replaceNewest(
  activity: ReflectionActivityItem[],
  id: string,
  replace: (item: ReflectionActivityItem) => ReflectionActivityItem | null,
): ReflectionActivityItem[] {
  const at = activity.findLastIndex((item) => item.id === id)
  const item = activity[at]
  if (!item) return activity
  const replacement = replace(item)
  return activity.toSpliced(at, 1, ...(replacement ? [replacement] : []))
}
