import { BlockNoteSchema, createHeadingBlockSpec, defaultBlockSpecs } from '@blocknote/core'

const { codeBlock: _code, audio: _audio, file: _file, video: _video, ...kept } = defaultBlockSpecs

/**
 * The blocks that a day can hold. The window's editor draws the image block in its own way and takes everything else
 * from here, so that the main process reads whatever the window writes.
 */
export const entryBlockSpecs = { ...kept, heading: createHeadingBlockSpec({ levels: [1, 2, 3] }) }

/** The same blocks without the window's drawing, for conversions where there is no window. */
export const orvaleEditorSchema = BlockNoteSchema.create({ blockSpecs: entryBlockSpecs })
