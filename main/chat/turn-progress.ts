/** Updates the state of a turn while the AI is working on the reply. */

import type { ReflectionActivityItem, ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import type { ProgressCallbacks } from './reply.ts'

/** Summarising older messages is shown to the user like a tool call. */
const SUMMARY_TOOL = { id: '__summary__', name: '__summary__' }

type StateChange = Partial<ReflectionTurnSnapshot>
type UpdateItem = (item: ReflectionActivityItem) => ReflectionActivityItem

/**
 * Returns callbacks that update the state of a reply while the AI is writing it. They call `updateState` with
 * `isOnlyText` if only the text has grown.
 */
export function createProgressCallbacks(
  getState: () => ReflectionTurnSnapshot,
  updateState: (change: StateChange, isOnlyText?: boolean) => void,
): ProgressCallbacks {
  let currentCallId = ''

  const startTool = (tool: { id: string; name: string }) => {
    const isAlreadyActive = getState().activeTools.some(({ id }) => id === tool.id)
    if (!isAlreadyActive) updateState(addActiveTool(getState(), tool))
  }
  const endTool = ({ id }: { id: string }) => updateState(removeActiveTool(getState(), id))

  return {
    onCallStart({ id }) {
      currentCallId = id
      updateState({ activity: [...getState().activity, { id, type: 'commentary', content: '' }] })
    },
    onTextDelta(newText, citations) {
      const { status, citations: earlierCitations, activity } = getState()
      const isOnlyText = status === 'streaming' && citations === earlierCitations
      updateState(
        { status: 'streaming', citations, activity: appendText(activity, currentCallId, newText) },
        isOnlyText,
      )
    },
    onCallDone({ id, kind, content }) {
      const { activity } = getState()
      if (kind === 'answer') {
        updateState({ activity: removeLatestItem(activity, id), content })
      } else if (content.trim() === '') {
        updateState({ activity: removeLatestItem(activity, id) })
      } else {
        updateState({ activity: updateLatestItem(activity, id, () => ({ id, type: 'commentary', content })) })
      }
    },
    onToolCallStart: startTool,
    onToolCallDone: endTool,
    onSummaryStart: () => startTool(SUMMARY_TOOL),
    onSummaryDone: () => endTool(SUMMARY_TOOL),
  }
}

function appendText(activity: ReflectionActivityItem[], callId: string, newText: string): ReflectionActivityItem[] {
  return updateLatestItem(activity, callId, (item) =>
    item.type === 'commentary' ? { ...item, content: item.content + newText } : item,
  )
}

function addActiveTool(
  { activeTools, activity }: ReflectionTurnSnapshot,
  { id, name }: { id: string; name: string },
): StateChange {
  return {
    activeTools: [...activeTools, { id, name }],
    activity: [...activity, { id, type: 'tool', name, status: 'running' }],
  }
}

function removeActiveTool({ activeTools, activity }: ReflectionTurnSnapshot, id: string): StateChange {
  return {
    activeTools: activeTools.filter((tool) => tool.id !== id),
    activity: updateLatestItem(activity, id, (item) =>
      item.type === 'tool' ? { ...item, status: 'completed' } : item,
    ),
  }
}

/**
 * Updates the latest of the items that have this id. Some models number their tool calls from 0 in each response, so
 * several items can have the same id.
 */
function updateLatestItem(
  activity: ReflectionActivityItem[],
  id: string,
  update: UpdateItem,
): ReflectionActivityItem[] {
  const index = activity.findLastIndex((item) => item.id === id)
  const item = activity[index]
  return item ? activity.with(index, update(item)) : activity
}

function removeLatestItem(activity: ReflectionActivityItem[], id: string): ReflectionActivityItem[] {
  const index = activity.findLastIndex((item) => item.id === id)
  return index === -1 ? activity : activity.toSpliced(index, 1)
}
