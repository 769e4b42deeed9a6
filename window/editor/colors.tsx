import { ShowSelectionExtension, SideMenuExtension } from '@blocknote/core/extensions'
import { useDictionary, useEditorState, useExtension, useExtensionState, usePortalElement } from '@blocknote/react'
import { Palette } from 'lucide-react'
import { useEffect, useState } from 'react'
import { cn } from '../ui/cn.ts'
import { DropdownMenuSub, DropdownMenuSubContent, DropdownMenuSubTrigger } from '../ui/dropdown-menu.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../ui/popover.tsx'
import { editorMenuSize } from './controls/menu.tsx'
import { EditorToolbarButton } from './controls/toolbar.tsx'
import { HighlightedBlocksExtension } from './highlighted-blocks.ts'
import { useJournalBlockNoteEditor } from './schema.ts'
import { hasTextBlockSelected } from './selection.ts'

/** The names are stored in entries. "default" means no colour. */
const EDITOR_COLORS = [
  'default',
  'gray',
  'brown',
  'orange',
  'yellow',
  'green',
  'blue',
  'purple',
  'pink',
  'red',
] as const

type EditorColor = (typeof EDITOR_COLORS)[number]

interface ColorChoice {
  color: string
  setColor: (color: EditorColor) => void
}

function ColorPicker({ text, background }: { text?: ColorChoice; background?: ColorChoice }) {
  const { color_picker: names } = useDictionary()
  return (
    <div className="grid gap-2 p-1 font-ui">
      {text && <Swatches title="Text color" kind={names.text_title} token="text" {...text} />}
      {background && <Swatches title="Background color" kind={names.background_title} token="mark" {...background} />}
    </div>
  )
}

interface SwatchesProps extends ColorChoice {
  title: string
  kind: string
  /**
   * Which colours of the theme are shown: those for text (such as `--color-text-red`), or those for the background
   * (such as `--color-mark-red`).
   */
  token: 'text' | 'mark'
}

function Swatches({ title, kind, token, color, setColor }: SwatchesProps) {
  const { colors } = useDictionary().color_picker
  return (
    <section className="grid gap-1">
      <h3 className="px-1 text-note font-medium text-ink-faint">{title}</h3>
      <div className="grid grid-cols-5 gap-1">
        {EDITOR_COLORS.map((name) => (
          <button
            key={name}
            type="button"
            aria-label={`${kind}: ${colors[name]}`}
            aria-pressed={name === color}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => setColor(name)}
            className="grid size-8 place-items-center rounded-control border border-line text-ui font-medium hover:border-field aria-pressed:border-pen aria-pressed:ring-1 aria-pressed:ring-pen"
            style={{ [token === 'text' ? 'color' : 'background']: getThemeColor(token, name) }}
          >
            {token === 'text' && 'A'}
          </button>
        ))}
      </div>
    </section>
  )
}

/** Returns undefined for "default", so that the swatch has the colour of its surroundings. */
const getThemeColor = (token: 'text' | 'mark', name: EditorColor) =>
  name === 'default' ? undefined : `var(--color-${token}-${name})`

export function ColorStyleButton() {
  const editor = useJournalBlockNoteEditor()
  const { tooltip } = useDictionary().formatting_toolbar.colors
  const { showSelection } = useExtension(ShowSelectionExtension)
  const container = usePortalElement()
  const [isOpen, setIsOpen] = useState(false)
  const styles = useEditorState({
    editor,
    selector: () => (editor.isEditable && hasTextBlockSelected(editor) ? editor.getActiveStyles() : null),
  })

  useEffect(() => {
    showSelection(isOpen, 'colorStyleButton')
    return () => showSelection(false, 'colorStyleButton')
  }, [isOpen, showSelection])

  if (!styles) return null
  const createChoice = (style: 'textColor' | 'backgroundColor'): ColorChoice => ({
    color: styles[style] ?? 'default',
    setColor(color) {
      if (color === 'default') editor.removeStyles({ [style]: color })
      else editor.addStyles({ [style]: color })
    },
  })
  return (
    <Popover open={isOpen} onOpenChange={setIsOpen}>
      <PopoverTrigger
        render={<EditorToolbarButton label={tooltip} mainTooltip={tooltip} icon={<Palette aria-hidden />} />}
      />
      <PopoverContent
        container={container}
        side="right"
        align="start"
        sideOffset={8}
        initialFocus={false}
        // Focus the text if the popover was closed by keyboard. After a click, the text still has the focus.
        finalFocus={(closeType) => closeType === 'keyboard' && editor.domElement}
        aria-label={tooltip}
        className="max-h-[min(24rem,var(--available-height))] w-52 overflow-y-auto p-1"
      >
        <ColorPicker text={createChoice('textColor')} background={createChoice('backgroundColor')} />
      </PopoverContent>
    </Popover>
  )
}

/**
 * An item in the menu of the drag handle. It changes the colours of all blocks that are highlighted while the menu is
 * open.
 */
export function BlockColorsMenuItem() {
  const editor = useJournalBlockNoteEditor()
  const { store: highlighted } = useExtension(HighlightedBlocksExtension)
  const container = usePortalElement()
  const { colors_menuitem: label } = useDictionary().drag_handle
  const blockId = useExtensionState(SideMenuExtension, { selector: (menu) => menu?.block.id })
  const block = blockId && editor.isEditable ? editor.getBlock(blockId) : undefined
  if (!block) return null

  const createChoice = (prop: 'textColor' | 'backgroundColor'): ColorChoice | undefined => {
    const canHaveColor = ({ type }: typeof block) => prop in editor.schema.blockSchema[type].propSchema
    if (!canHaveColor(block)) return undefined
    const setColor = (color: EditorColor) =>
      editor.transact(() => {
        for (const id of highlighted.state) {
          const highlightedBlock = editor.getBlock(id)
          if (highlightedBlock && canHaveColor(highlightedBlock)) {
            editor.updateBlock(highlightedBlock, { props: { [prop]: color } })
          }
        }
      })
    const props: Record<string, unknown> = block.props
    return { color: String(props[prop]), setColor }
  }
  const text = createChoice('textColor')
  const background = createChoice('backgroundColor')
  if (!text && !background) return null
  return (
    <DropdownMenuSub>
      <DropdownMenuSubTrigger>
        <Palette aria-hidden />
        {label}
      </DropdownMenuSubTrigger>
      <DropdownMenuSubContent container={container} className={cn(editorMenuSize, 'w-52')}>
        <ColorPicker {...(text && { text })} {...(background && { background })} />
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  )
}
