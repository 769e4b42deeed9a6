import type { BridgeGlobals } from '#shared/bridge/apis.ts'

// The bridge publishes these before any script of the page runs. `var` makes them known on `window` as well.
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
