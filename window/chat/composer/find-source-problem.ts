import { getReflectionContextLinks, MAX_REFLECTION_CONTEXT_SOURCES } from '#shared/reflection-context-links.ts'

/**
 * Checks the journal items that a message links to. Returns an error message if it can't be sent with them, or null.
 */
export async function findSourceProblem(message: string, reflectionId: string | undefined): Promise<string | null> {
  const labelsByHref = new Map<string, string>()
  for (const { href, label } of getReflectionContextLinks(message))
    if (!labelsByHref.has(href)) labelsByHref.set(href, label)
  if (labelsByHref.size > MAX_REFLECTION_CONTEXT_SOURCES) {
    return `Include up to ${MAX_REFLECTION_CONTEXT_SOURCES} sources in one message.`
  }
  try {
    const checks = [...labelsByHref].map(async ([href, label]) =>
      (await reflect.previewContext({ href, reflectionId })) ? null : label,
    )
    const missingLabels = (await Promise.all(checks)).filter((label) => label !== null)
    if (missingLabels.length === 0) return null
    return `Unavailable sources: ${missingLabels.join(', ')}. Remove or replace them to send.`
  } catch {
    return 'Couldn’t check your sources. Try again.'
  }
}
