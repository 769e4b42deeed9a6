/** Updates the state of a turn while the AI is working on the reply. */

import type { ReflectionActivityItem, ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import type { ProgressCallbacks } from './reply.ts'

/** Summarising older messages is shown to the user like a tool call. */
const SUMMARY_TOOL = { id: '__summary__', name: '__summary__' }

type Change = Partial<ReflectionTurnSnapshot>

/**
 * Returns callbacks that change the state of the turn. `isText` is true if nothing has changed except that the text has
 * grown.
 */
export function createProgressCallbacks(
  getState: () => ReflectionTurnSnapshot,
  change: (change: Change, isText?: boolean) => void,
): ProgressCallbacks {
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
      activity: replaceLatestItem(activity, id, (item) =>
        item.type === 'tool' ? { ...item, status: 'completed' } : item,
      ),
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
      const grown = replaceLatestItem(activity, currentCallId, (item) =>
        item.type === 'commentary' ? { ...item, content: item.content + text } : item,
      )
      change({ status: 'streaming', citations, activity: grown }, isText)
    },
    onCallDone({ id, kind, content }) {
      const { activity } = getState()
      const isShown = kind === 'activity' && content.trim() !== ''
      const settled = replaceLatestItem(activity, id, () => (isShown ? { id, type: 'commentary', content } : null))
      change({ activity: settled, ...(kind === 'answer' && { content }) })
    },
    onToolCallStart: startTool,
    onToolCallDone: endTool,
    onCompactionStart: () => startTool(SUMMARY_TOOL),
    onCompactionDone: () => endTool(SUMMARY_TOOL),
  }
}

/**
 * Replaces the latest item with this id, or removes it if `replace` returns null. Some models number their tool calls
 * from 0 in each response, so several items can have the same id.
 */
function replaceLatestItem(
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
