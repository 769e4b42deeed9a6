import { getReflectionContextLinks, MAX_REFLECTION_CONTEXT_SOURCES } from '#shared/reflection-context-links.ts'

/**
 * Checks whether the AI can read all journal items that a message links to. Returns an error message, or null if the
 * message can be sent.
 */
export async function findSourceProblem(message: string, reflectionId: string | undefined): Promise<string | null> {
  const labelsByHref = new Map<string, string>()
  for (const { href, label } of getReflectionContextLinks(message)) {
    if (!labelsByHref.has(href)) labelsByHref.set(href, label)
  }
  if (labelsByHref.size > MAX_REFLECTION_CONTEXT_SOURCES) {
    return `Include up to ${MAX_REFLECTION_CONTEXT_SOURCES} sources in one message.`
  }
  try {
    const previews = await Promise.all(
      [...labelsByHref.keys()].map((href) => reflect.previewContext({ href, reflectionId })),
    )
    const missingLabels = [...labelsByHref.values()].filter((_label, index) => !previews[index])
    if (missingLabels.length === 0) return null
    return `Unavailable sources: ${missingLabels.join(', ')}. Remove or replace them to send.`
  } catch {
    return 'Couldn’t check your sources. Try again.'
  }
}
