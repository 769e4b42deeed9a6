import type { BridgeGlobals } from '#shared/bridge/apis.ts'

// The bridge defines these objects before any script of the page runs. `var` also declares them as properties of
// `window` and `globalThis`.
declare global {
  var database: BridgeGlobals['database']
  var shellAPI: BridgeGlobals['shellAPI']
  var appCrypto: BridgeGlobals['appCrypto']
  var analysis: BridgeGlobals['analysis']
  var synthesis: BridgeGlobals['synthesis']
  var sync: BridgeGlobals['sync']
  var appState: BridgeGlobals['appState']
  var search: BridgeGlobals['search']
  var session: BridgeGlobals['session']
  var reflect: BridgeGlobals['reflect']
  var appUpdate: BridgeGlobals['appUpdate']
  var attachments: BridgeGlobals['attachments']
  var isDev: BridgeGlobals['isDev']
  var localSupabasePublishableKey: BridgeGlobals['localSupabasePublishableKey']
}
