export function DeepLinkListener() {
  return null
}
