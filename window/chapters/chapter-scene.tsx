import type { ChapterGalleryEdit, ChapterNarrativeScene, ChapterFigures as Figures } from '#shared/chapter-document.ts'
import type { ReflectionCitation } from '#shared/citations.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { InlineCitationMarkdown } from '../chat/messages/message-markdown.tsx'
import { cn } from '../ui/cn.ts'
import { SceneGallery } from './gallery/scene-gallery.tsx'
import { resolveSceneGallery } from './gallery/scene-images.ts'
import { chapterSceneAnchorId } from './outline-items.ts'
import { chapterSceneLayout, isLongScene } from './scene-layout.ts'
import { SceneTimeline } from './scene-timeline.tsx'

interface ChapterSceneProps {
  scene: ChapterNarrativeScene
  period: SynthesisPeriod
  sceneIndex: number
  citations: ReflectionCitation[]
}

export function ChapterSceneSection({
  galleryEdits,
  ...props
}: ChapterSceneProps & { galleryEdits: ChapterGalleryEdit[] }) {
  const { scene, period } = props
  const anchor = chapterSceneAnchorId(props.sceneIndex)
  const canHaveImages = Boolean(scene.sourceMomentIds?.length || scene.galleryEditId)
  return (
    <section id={anchor} aria-labelledby={`${anchor}-title`} className="mt-16 scroll-mt-8">
      <h2 id={`${anchor}-title`} className="font-book text-h2 text-ink text-balance wrap-anywhere">
        {scene.title}
      </h2>
      <ChapterScene {...props} />
      {scene.id && canHaveImages && (
        <SceneGallery
          period={period}
          targetId={scene.id}
          gallery={resolveSceneGallery(scene, galleryEdits)}
          title={scene.title}
        />
      )}
    </section>
  )
}

/** The paragraphs, and the one thing that the scene may feature. */
function ChapterScene({ scene, period, sceneIndex, citations }: ChapterSceneProps) {
  const { paragraphs, pullQuote, timeline, figures } = scene
  const text = (flow: TextFlow, from = 0, to?: number) => (
    <ChapterParagraphs paragraphs={paragraphs.slice(from, to)} citations={citations} flow={flow} />
  )
  if (figures) {
    return (
      <>
        <ChapterFigures figures={figures} />
        {text('narrow')}
      </>
    )
  }
  if (timeline) {
    return (
      <>
        {text('narrow')}
        <SceneTimeline {...{ timeline, period, sceneIndex, citations }} />
      </>
    )
  }
  if (pullQuote === null) return text(isLongScene(paragraphs) ? 'columns' : 'narrow')

  switch (chapterSceneLayout(period, sceneIndex, paragraphs)) {
    case 'side_quote':
      return (
        <div className="grid gap-x-14 gap-y-8 @3xl:grid-cols-[minmax(0,35rem)_minmax(0,1fr)]">
          {text('narrow')}
          <PullQuote text={pullQuote} compact />
        </div>
      )
    case 'top_quote':
      return (
        <>
          <div className="mx-auto mt-8 mb-10 max-w-write">
            <PullQuote text={pullQuote} compact />
          </div>
          {text('columns')}
        </>
      )
    case 'center_quote':
      return (
        <>
          {text('columns', 0, 2)}
          <div className="mt-4 grid items-center gap-x-10 gap-y-8 @3xl:grid-cols-[1fr_1.2fr_1fr]">
            <div>{text('narrow', 2, 3)}</div>
            <PullQuote text={pullQuote} />
            <div>{text('narrow', 3)}</div>
          </div>
        </>
      )
  }
}

/** One narrow column, or two beside each other where there is room. */
type TextFlow = 'narrow' | 'columns'

interface ChapterParagraphsProps {
  paragraphs: string[]
  citations: ReflectionCitation[]
  flow: TextFlow
}

function ChapterParagraphs({ paragraphs, citations, flow }: ChapterParagraphsProps) {
  return (
    <div
      className={cn(
        'mt-4 text-read text-ink text-pretty wrap-anywhere [&>p+p]:mt-4',
        flow === 'narrow' ? 'max-w-[35rem]' : 'max-w-[35rem] @3xl:max-w-none @3xl:columns-2 @3xl:gap-x-14',
      )}
    >
      {paragraphs.map((paragraph) => (
        <p key={paragraph}>
          <InlineCitationMarkdown content={paragraph} citations={citations} />
        </p>
      ))}
    </div>
  )
}

function ChapterFigures({ figures }: { figures: Figures }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: these are no fields of a form.
    <div role="group" aria-label="Figures" className="mt-8 mb-9 flex flex-wrap justify-center gap-x-20 gap-y-8">
      {figures.items.map(({ value, label, sourceKey }) => (
        <div key={`${sourceKey} ${label}`} className="min-w-min max-w-60 text-center">
          <div className="font-book text-[3.25rem] font-light leading-none tracking-tight text-ink tabular-nums">
            {value}
          </div>
          <div className="mt-2 text-label text-ink-faint">{label}</div>
        </div>
      ))}
    </div>
  )
}

/** The user's own words. */
function PullQuote({ text, compact = false }: { text: string; compact?: boolean }) {
  return (
    <blockquote className="self-center text-center">
      <span
        aria-hidden
        className={cn(
          'block select-none font-book text-pen/65',
          compact ? 'h-9 text-[4.25rem]/[4.25rem]' : 'h-14 text-[6.5rem]/[6.5rem]',
        )}
      >
        “
      </span>
      <p className="font-book text-quote text-ink text-balance wrap-anywhere">{text}</p>
    </blockquote>
  )
}
