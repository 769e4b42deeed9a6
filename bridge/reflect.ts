import type { ReflectApi } from '#shared/bridge/apis.ts'
import type { TypedIpc } from './typed-ipc.ts'

export function createReflectApi({ requestMethod, listenMethod }: TypedIpc): ReflectApi {
  return {
    previewContext: requestMethod('chat:context:preview', 1),
    startTurn: requestMethod('chat:turn:start', 1),
    getTurn: requestMethod('chat:turn:get', 1),
    onTurnUpdate: (reflectionId, listener) =>
      listenMethod('chat:turn:update')((turn) => {
        if (turn.reflectionId !== reflectionId) return
        try {
          listener(turn)
        } catch (error) {
          console.error('[reflect] onTurnUpdate handler threw', error)
        }
      }),
    abortTurn: requestMethod('chat:turn:abort', 1),
    getAttention: requestMethod('chat:attention:get', 1),
    acknowledgeAttention: requestMethod('chat:attention:acknowledge', 1),
    onAttentionChanged: listenMethod('chat:attention-changed'),
  }
}
