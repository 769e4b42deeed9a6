/*
 * Shows the chapter of one month, or a status message as long as there is no text to show. The
 * period built from the month selects the chapter and is passed down to the parts that load or
 * change their own data. The outline finds its sections in the page by their element ids, so the
 * opening, the scenes and the connections have to be rendered together with it.
 */
import type { ChapterDocument } from '#shared/chapter-document.ts'
import type { ReflectionCitation } from '#shared/citations.ts'
import type { MonthKey } from '#shared/day-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { useChapter } from '../data/chapters.ts'
import { PageContainer } from '../frame/page/page-container.tsx'
import { Spinner } from '../ui/spinner.tsx'
import { ChapterOpening } from './chapter-opening.tsx'
import { ChapterOutline } from './chapter-outline.tsx'
import { ChapterSceneSection } from './chapter-scene.tsx'
import { SceneGallery } from './gallery/scene-gallery.tsx'
import { findGalleriesWithoutScene } from './gallery/scene-images.ts'
import { ConnectionMap } from './map/connection-map.tsx'
import { CONNECTIONS_ANCHOR } from './outline-items.ts'

export function ChapterPage({ month }: { month: MonthKey }) {
  const period: SynthesisPeriod = { kind: 'month', key: month }
  const { state, failureReason } = useChapter(period)
  // A stale chapter is still shown, because its last text remains readable. In every other state
  // this is null and the status message appears. A failure is therefore only reported if there is
  // no chapter to show.
  const chapter = state?.kind === 'ready' || state?.kind === 'stale' ? state.synthesis : null
  return (
    <main className="h-full">
      <PageContainer contentClassName="@container/page flex max-w-none flex-1 flex-col px-3 pt-0 sm:px-3">
        {chapter ? (
          <ChapterBody period={period} document={chapter.document} citations={chapter.citations} />
        ) : (
          <ChapterStatus hasFailed={failureReason !== null} isUnavailable={state?.kind === 'unavailable'} />
        )}
      </PageContainer>
    </main>
  )
}

/**
 * A message that is shown instead of the chapter. It appears with a delay, because most chapters load faster than that.
 */
function ChapterStatus({ hasFailed, isUnavailable }: { hasFailed: boolean; isUnavailable: boolean }) {
  // The spinner stands for work that can still finish, so it is left out after a failure or if the
  // chapter is unavailable.
  const isWaiting = !hasFailed && !isUnavailable
  let message = 'Preparing chapter…'
  if (isUnavailable) message = 'This chapter is not available.'
  // This check comes last so that a failure wins: if both flags are set, the message says that the
  // chapter could not be prepared yet.
  if (hasFailed) message = 'This chapter could not be prepared yet.'

  return (
    <div
      role="status"
      className="flex flex-1 flex-col items-center justify-center gap-3 text-ui text-ink-soft appear-late"
    >
      {isWaiting && <Spinner role="presentation" aria-hidden />}
      {message}
    </div>
  )
}

interface ChapterBodyProps {
  period: SynthesisPeriod
  document: ChapterDocument
  citations: ReflectionCitation[]
}

/**
 * The outline is positioned absolutely inside the relative container, which starts below the
 * opening. It therefore runs beside the scenes, galleries and connections but never over the
 * cover. Galleries that belong to no scene follow the scenes, so their images stay reachable.
 */
function ChapterBody({ period, document, citations }: ChapterBodyProps) {
  // A document may lack `galleryEdits`, and the scenes then receive an empty list.
  const { scenes, galleryEdits = [] } = document
  return (
    <>
      <ChapterOpening document={document} period={period} />
      <div className="relative">
        <ChapterOutline document={document} />
        <div className="@container mx-auto max-w-[60rem] px-5 sm:px-8">
          {scenes.map((scene, index) => (
            <ChapterSceneSection
              // Don't use the id as the key. When the chapter is written again, its scenes get new ids. React would
              // replace them, and close the image editor if it is open.
              key={index}
              scene={scene}
              period={period}
              sceneIndex={index}
              citations={citations}
              galleryEdits={galleryEdits}
            />
          ))}
          {findGalleriesWithoutScene(document).map(({ id, title, gallery }) => (
            <section key={id} className="mt-16">
              <p className="text-label text-ink-faint">Saved images</p>
              <h2 className="mt-1 font-book text-h2 text-ink text-balance wrap-anywhere">{title}</h2>
              <SceneGallery period={period} targetId={id} gallery={gallery} title={title} />
            </section>
          ))}
          <ChapterConnections period={period} />
        </div>
      </div>
    </>
  )
}

/**
 * The section carries the anchor as its id, so it can be scrolled to. The scroll margin keeps a
 * small gap above the heading when that happens.
 */
function ChapterConnections({ period }: { period: SynthesisPeriod }) {
  const titleId = `${CONNECTIONS_ANCHOR}-title`
  return (
    <section id={CONNECTIONS_ANCHOR} aria-labelledby={titleId} className="mt-16 scroll-mt-8">
      <h2 id={titleId} className="font-book text-h2 text-ink">
        Connections
      </h2>
      <ConnectionMap period={period} />
    </section>
  )
}
