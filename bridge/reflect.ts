import type { ReflectApi } from '#shared/bridge/apis.ts'
import type { Line } from './line.ts'

export function reflectApi({ request, listen }: Line): ReflectApi {
  return {
    previewContext: request('chat:context:preview', 1),
    startTurn: request('chat:turn:start', 1),
    getTurn: request('chat:turn:get', 1),
    onTurnUpdate: (reflectionId, listener) =>
      listen('chat:turn:update')((turn) => {
        if (turn.reflectionId !== reflectionId) return
        try {
          listener(turn)
        } catch (error) {
          console.error('[reflect] onTurnUpdate handler threw', error)
        }
      }),
    abortTurn: request('chat:turn:abort', 1),
    getAttention: request('chat:attention:get', 1),
    acknowledgeAttention: request('chat:attention:acknowledge', 1),
    onAttentionChanged: listen('chat:attention-changed'),
  }
}
