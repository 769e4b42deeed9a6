export function startAuthSessionBridge(): () => void {
  return () => {}
}
