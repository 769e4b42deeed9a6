import type { ReflectApi } from '#shared/bridge/apis.ts'
import type { TypedIpc } from './typed-ipc.ts'

export function createReflectApi({ createRequestMethod, createListenMethod }: TypedIpc): ReflectApi {
  const onAnyTurnUpdate = createListenMethod('chat:turn:update')

  return {
    previewContext: createRequestMethod('chat:context:preview', 1),
    startTurn: createRequestMethod('chat:turn:start', 1),
    getTurn: createRequestMethod('chat:turn:get', 1),
    onTurnUpdate: (reflectionId, listener) =>
      onAnyTurnUpdate((turn) => {
        if (turn.reflectionId !== reflectionId) return
        try {
          listener(turn)
        } catch (error) {
          console.error('[reflect] onTurnUpdate handler threw', error)
        }
      }),
    abortTurn: createRequestMethod('chat:turn:abort', 1),
    getAttention: createRequestMethod('chat:attention:get', 1),
    acknowledgeAttention: createRequestMethod('chat:attention:acknowledge', 1),
    onAttentionChanged: createListenMethod('chat:attention-changed'),
  }
}
