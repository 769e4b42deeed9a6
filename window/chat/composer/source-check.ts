import { getReflectionContextLinks, MAX_REFLECTION_CONTEXT_SOURCES } from '#shared/reflection-context-links.ts'

/** Why a message can't be sent with the sources that it names, or null when it can. */
export async function findSourceProblem(message: string, reflectionId: string | undefined): Promise<string | null> {
  const labels = new Map<string, string>()
  for (const { href, label } of getReflectionContextLinks(message)) if (!labels.has(href)) labels.set(href, label)
  if (labels.size > MAX_REFLECTION_CONTEXT_SOURCES) {
    return `Include up to ${MAX_REFLECTION_CONTEXT_SOURCES} sources in one message.`
  }
  try {
    const sources = [...labels].map(async ([href, label]) =>
      (await reflect.previewContext({ href, reflectionId })) ? null : label,
    )
    const missing = (await Promise.all(sources)).filter((label) => label !== null)
    if (missing.length === 0) return null
    return `Unavailable sources: ${missing.join(', ')}. Remove or replace them to send.`
  } catch {
    return 'Couldn’t check your sources. Try again.'
  }
}
