import type { ReflectApi } from '#shared/bridge/apis.ts'
import type { TypedIpc } from './typed-ipc.ts'

export function createReflectApi({ requestMethodWithArgs, listenMethod }: TypedIpc): ReflectApi {
  const onAnyTurnUpdate = listenMethod('chat:turn:update')

  return {
    previewContext: requestMethodWithArgs('chat:context:preview', 1),
    startTurn: requestMethodWithArgs('chat:turn:start', 1),
    getTurn: requestMethodWithArgs('chat:turn:get', 1),
    onTurnUpdate: (reflectionId, listener) =>
      onAnyTurnUpdate((turn) => {
        if (turn.reflectionId !== reflectionId) return
        try {
          listener(turn)
        } catch (error) {
          console.error('[reflect] onTurnUpdate handler threw', error)
        }
      }),
    abortTurn: requestMethodWithArgs('chat:turn:abort', 1),
    getAttention: requestMethodWithArgs('chat:attention:get', 1),
    acknowledgeAttention: requestMethodWithArgs('chat:attention:acknowledge', 1),
    onAttentionChanged: listenMethod('chat:attention-changed'),
  }
}
