import { type EntryBlock, walkBlocks } from '#shared/entry-document.ts'

export function findImageBlocks(text: EntryBlock[]): EntryBlock[] {
  return [...walkBlocks(text)].filter(({ type }) => type === 'image')
}

/** Returns a copy of the text without these images. Blocks that are nested in an image are kept. */
export function removeImageBlocks(text: EntryBlock[], images: EntryBlock[]): EntryBlock[] {
  return text.flatMap((block) => {
    const children = removeImageBlocks(block.children ?? [], images)
    return images.includes(block) ? children : [{ ...block, children }]
  })
}

export function addBlockProps(text: EntryBlock[], blockId: string, props: EntryBlock['props']): EntryBlock[] {
  return text.map((block) => {
    if (block.id === blockId) return { ...block, props: { ...block.props, ...props } }
    return { ...block, children: addBlockProps(block.children ?? [], blockId, props) }
  })
}
