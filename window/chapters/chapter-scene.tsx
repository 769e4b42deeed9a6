/*
 * Renders one narrative scene of a chapter as a section with a heading, its text and, where
 * possible, its images. The outer component sets the anchor and resolves the gallery from the
 * scene and the user's edits; it passes the remaining props on to the component that arranges the
 * text. That one checks for key numbers, then for a timeline, then for a quotation, and uses the
 * first that it finds. Only a scene with a quotation gets a layout that depends on the period and
 * the position of the scene. All the variants render their text through the same paragraph
 * component, so citations work alike in each of them.
 */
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
  /**
   * The anchor, the place of the quotation and the timeline all depend on this position, so moving
   * a scene can change how it looks.
   */
  sceneIndex: number
  citations: ReflectionCitation[]
}

export function ChapterSceneSection({
  galleryEdits,
  ...props
}: ChapterSceneProps & { galleryEdits: ChapterGalleryEdit[] }) {
  const { scene, period } = props
  const anchorId = chapterSceneAnchorId(props.sceneIndex)
  // A linked edit is enough, even without source moments. The gallery also needs `scene.id`,
  // because changes are saved under that id.
  const canHaveImages = Boolean(scene.sourceMomentIds?.length || scene.galleryEditId)
  return (
    <section id={anchorId} aria-labelledby={`${anchorId}-title`} className="mt-16 scroll-mt-8">
      <h2 id={`${anchorId}-title`} className="font-book text-h2 text-ink text-balance wrap-anywhere">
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

/**
 * The paragraphs of a scene, together with its key numbers, its timeline or its quotation. A scene has at most one of
 * these three.
 */
function ChapterScene({ scene, period, sceneIndex, citations }: ChapterSceneProps) {
  const { paragraphs, pullQuote, timeline, figures } = scene
  // `end` is exclusive, and without it the text runs to the last paragraph. So (0, 2) gives the
  // first two paragraphs, and (2, 3) gives just the third.
  const renderParagraphs = (flow: TextFlow, start = 0, end?: number) => (
    <ChapterParagraphs paragraphs={paragraphs.slice(start, end)} citations={citations} flow={flow} />
  )
  if (figures) {
    return (
      <>
        <ChapterFigures figures={figures} />
        {renderParagraphs('narrow')}
      </>
    )
  }
  if (timeline) {
    return (
      <>
        {renderParagraphs('narrow')}
        <SceneTimeline {...{ timeline, period, sceneIndex, citations }} />
      </>
    )
  }
  // Without a quotation, only the length of the text decides. Returning here also means that
  // `pullQuote` is a string in all the layouts below.
  if (pullQuote === null) return renderParagraphs(isLongScene(paragraphs) ? 'columns' : 'narrow')

  // There is no default case. A new layout needs its own case here, or the text of the scene would
  // not be shown.
  switch (chapterSceneLayout(period, sceneIndex, paragraphs)) {
    case 'side_quote':
      return (
        <div className="grid gap-x-14 gap-y-8 @3xl:grid-cols-[minmax(0,35rem)_minmax(0,1fr)]">
          {renderParagraphs('narrow')}
          <PullQuote text={pullQuote} compact />
        </div>
      )
    case 'top_quote':
      return (
        <>
          <div className="mx-auto mt-8 mb-10 max-w-write">
            <PullQuote text={pullQuote} compact />
          </div>
          {renderParagraphs('columns')}
        </>
      )
    // With five paragraphs, the first two stand above, the third to the left of the quotation and
    // the last two to its right. With three paragraphs the right side stays empty, but its `div`
    // still takes a grid column, which keeps the quotation in the middle.
    case 'center_quote':
      return (
        <>
          {renderParagraphs('columns', 0, 2)}
          <div className="mt-4 grid items-center gap-x-10 gap-y-8 @3xl:grid-cols-[1fr_1.2fr_1fr]">
            <div>{renderParagraphs('narrow', 2, 3)}</div>
            <PullQuote text={pullQuote} />
            <div>{renderParagraphs('narrow', 3)}</div>
          </div>
        </>
      )
  }
}

/** `narrow` is one column. `columns` are two columns if the page is wide enough. */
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
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is only for form fields.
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

/** A quotation from the journal, in large type. */
function PullQuote({ text, compact = false }: { text: string; compact?: boolean }) {
  // The fixed height of the quotation mark is smaller than its line height (2.25rem against
  // 4.25rem if compact), which pulls the text up below the glyph. The mark is decoration, so it is
  // hidden from screen readers.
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
