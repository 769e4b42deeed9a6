/**
 * Keeps the visible messages of a reflection in place while messages are added, grow or change. For this, it has an
 * anchor: the end of the messages, or a message at the top of the viewport. Whenever sizes change, it corrects the
 * scroll position before the next frame is drawn, so the user never sees a jump.
 *
 * While a reply is written, its prompt is the anchor. An empty space below the prompt leaves room for the reply, which
 * then appears without moving anything.
 */

import { prefersReducedMotion } from '../../ui/motion.ts'

/**
 * The place that stays fixed on the screen when messages change: a message, or the end of the list. It is "none" after
 * the user has scrolled away from that place.
 */
type Anchor = { messageId: string } | 'end' | 'none'

export interface ScrollerState {
  isAtEnd: boolean
  /** The id of the prompt that the user is reading, or whose reply the user is reading. */
  currentPromptId: string | undefined
}

interface Elements {
  /** The element that scrolls. */
  viewport: HTMLElement
  /**
   * Contains the messages. Each message has the attribute `data-message-id`, and each prompt also has `data-prompt`.
   */
  list: HTMLElement
  /**
   * The empty space below the list. Its bottom margin is as high as the composer. Don't use a CSS variable on the
   * viewport for this height, because the browser would then recalculate the styles of all messages with each new line
   * in the composer.
   */
  spacer: HTMLElement
}

/**
 * Pixels between the top of the viewport and the message to which the list has scrolled, and between the last message
 * and the composer.
 */
export const MESSAGE_GAP = 24
/** Up to this many pixels away from the end, the user counts as being at the end. */
const END_TOLERANCE = 8
const SMOOTH_SCROLL_MS = 300
const SCROLLING_KEYS = new Set(['PageUp', 'PageDown', 'Home', 'End', 'ArrowUp', 'ArrowDown', ' ', 'Tab'])

export class MessageScroller {
  #elements: Elements | undefined
  #anchor: Anchor
  /**
   * The prompt that is being answered, or was answered last. The empty space below the messages leaves room for the
   * reply to this prompt.
   */
  #answeredPromptId: string | undefined
  #composerHeight = 0
  #animationFrame: number | undefined
  #lastScrollTop = 0
  /**
   * The anchor (a message or the end of the list) and the scroll position when the user pressed the mouse button.
   * Undefined while it isn't pressed.
   */
  #pressed: { anchor: Anchor; scrollTop: number } | undefined
  #state: ScrollerState = { isAtEnd: true, currentPromptId: undefined }
  readonly #listeners = new Set<() => void>()

  constructor(initialMessageId: string | undefined) {
    this.#anchor = initialMessageId ? { messageId: initialMessageId } : 'end'
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  readonly getState = (): ScrollerState => this.#state

  /** Starts to control the scroll position of these elements. Returns a function that stops it. */
  attach(elements: Elements): () => void {
    const { viewport, list } = elements
    this.#elements = elements
    if (!this.#hasElement(this.#anchor)) this.#anchor = 'end'
    this.setComposerHeight(this.#composerHeight)
    // Don't observe the spacer (the empty space below the messages), because only this class changes its size.
    const observer = new ResizeObserver(() => this.#updateLayout())
    observer.observe(list)
    observer.observe(viewport)

    const listeners = new AbortController()
    const options = { signal: listeners.signal, passive: true }
    const releaseAnchor = () => this.#releaseAnchor()
    viewport.addEventListener('wheel', releaseAnchor, options)
    viewport.addEventListener('touchmove', releaseAnchor, options)
    viewport.addEventListener('keydown', ({ key }) => SCROLLING_KEYS.has(key) && releaseAnchor(), options)
    // Listen on the parent element, because the scroll bar is beside the viewport and not in it.
    viewport.parentElement?.addEventListener('pointerdown', () => this.#handlePointerDown(), options)
    window.addEventListener('pointerup', () => this.#handlePointerUp(), options)
    viewport.addEventListener('scroll', () => this.#handleScroll(), options)
    return () => {
      observer.disconnect()
      listeners.abort()
      this.#stopSmoothScroll()
      this.#elements = undefined
    }
  }

  /** Leaves space for the composer, which covers the end of the viewport. */
  setComposerHeight(height: number): void {
    const wasAtEnd = this.#distanceToEnd() < END_TOLERANCE
    this.#composerHeight = height
    if (this.#elements) this.#elements.spacer.style.marginBottom = `${height}px`
    this.#updateLayout()
    if (wasAtEnd && this.#anchor === 'none') this.#scrollBy(this.#distanceToEnd())
  }

  /**
   * Call this when the reply to a prompt begins. Moves the prompt to the top of the viewport, with space for the reply.
   * Does not scroll if the user is reading earlier messages.
   */
  showAnsweredPrompt(promptId: string, isSmooth: boolean): void {
    const isFollowing = this.#anchor === 'end' || this.#isAnchor(this.#answeredPromptId)
    this.#answeredPromptId = promptId
    if (isFollowing) this.scrollToMessage(promptId, isSmooth)
    else this.#updateLayout()
  }

  scrollToMessage(messageId: string, isSmooth = false): void {
    this.#scrollToAnchor({ messageId }, isSmooth)
  }

  scrollToEnd(isSmooth = false): void {
    this.#scrollToAnchor('end', isSmooth)
  }

  #scrollToAnchor(anchor: Anchor, isSmooth: boolean): void {
    this.#stopSmoothScroll()
    this.#anchor = this.#hasElement(anchor) ? anchor : 'end'
    if (isSmooth && !prefersReducedMotion()) this.#startSmoothScroll()
    this.#updateLayout()
  }

  /**
   * Scrolls smoothly to the anchor, which is a message or the end of the list. Each frame measures the distance again,
   * because messages may still grow.
   */
  #startSmoothScroll(): void {
    const viewportHeight = this.#elements?.viewport.clientHeight ?? 0
    const distance = this.#distanceToAnchor()
    // If the distance is long, jump most of the way, and scroll smoothly only for the last screen.
    if (Math.abs(distance) > 2 * viewportHeight) this.#scrollBy(distance - Math.sign(distance) * viewportHeight)
    const startTime = performance.now()
    const scrollOneFrame = () => {
      const progress = (performance.now() - startTime) / SMOOTH_SCROLL_MS
      this.#animationFrame = progress < 1 ? requestAnimationFrame(scrollOneFrame) : undefined
      this.#scrollBy(this.#distanceToAnchor() * (progress < 1 ? 0.12 + progress / 2 : 1))
    }
    this.#animationFrame = requestAnimationFrame(scrollOneFrame)
  }

  #stopSmoothScroll(): void {
    if (this.#animationFrame !== undefined) cancelAnimationFrame(this.#animationFrame)
    this.#animationFrame = undefined
  }

  /**
   * Keeps the anchor (a message or the end of the list) at the same place in the viewport. Called whenever the size of
   * the list, the viewport or the composer may have changed.
   */
  #updateLayout(): void {
    if (!this.#elements?.viewport.clientHeight) return // keep the scroll position while the view is hidden
    this.#resizeSpacer(this.#elements)
    if (this.#animationFrame === undefined) this.#scrollBy(this.#distanceToAnchor())
    this.#updateState()
  }

  /**
   * Makes the spacer so high that the answered prompt is at the top of the viewport when the user scrolls to the end.
   */
  #resizeSpacer({ viewport, spacer }: Elements): void {
    const prompt = this.#findMessage(this.#answeredPromptId)
    const usedHeight = prompt
      ? spacer.getBoundingClientRect().top - prompt.getBoundingClientRect().top
      : viewport.clientHeight
    spacer.style.height = `${Math.max(0, viewport.clientHeight - this.#composerHeight - 2 * MESSAGE_GAP - usedHeight)}px`
  }

  #scrollBy(distance: number): void {
    if (this.#elements && Math.abs(distance) >= 0.5) this.#elements.viewport.scrollTop += distance
  }

  /** Returns how many pixels to scroll down until the anchor is in its place. Negative numbers mean up. */
  #distanceToAnchor(): number {
    if (this.#anchor === 'none') return 0
    return this.#anchor === 'end' ? this.#distanceToEnd() : this.#distanceToMessage(this.#anchor.messageId)
  }

  #distanceToEnd(): number {
    if (!this.#elements) return 0
    const { scrollHeight, clientHeight, scrollTop } = this.#elements.viewport
    return scrollHeight - clientHeight - scrollTop
  }

  #distanceToMessage(messageId: string): number {
    const message = this.#findMessage(messageId)
    if (!this.#elements || !message) return 0
    return message.getBoundingClientRect().top - this.#elements.viewport.getBoundingClientRect().top - MESSAGE_GAP
  }

  #findMessage(messageId: string | undefined): Element | null {
    if (!messageId || !this.#elements) return null
    return this.#elements.list.querySelector(`[data-message-id="${CSS.escape(messageId)}"]`)
  }

  #isAnchor(messageId: string | undefined): boolean {
    return typeof this.#anchor === 'object' && this.#anchor.messageId === messageId
  }

  /** Returns false if the anchor is a message that isn't in the list. */
  #hasElement(anchor: Anchor): boolean {
    return !this.#elements || typeof anchor === 'string' || this.#findMessage(anchor.messageId) !== null
  }

  /**
   * Stops keeping a message or the end of the list in place, so that the user can scroll. Call this only for input that
   * scrolls, such as the mouse wheel. Don't call it because the distance to the end has changed, since that also
   * happens when a message grows.
   */
  #releaseAnchor(): void {
    this.#stopSmoothScroll()
    this.#anchor = 'none'
  }

  /**
   * Stops keeping the messages in place when the mouse button is pressed, because the user may drag the scroll bar or
   * select text beyond the edge of the viewport.
   */
  #handlePointerDown(): void {
    this.#pressed = { anchor: this.#anchor, scrollTop: this.#elements?.viewport.scrollTop ?? 0 }
    this.#releaseAnchor()
  }

  /**
   * Called when the mouse button is released. Pressing the button has released the anchor, because the user might have
   * started to scroll. If the user has only clicked, this function restores the anchor, so that the messages stay in
   * place again.
   */
  #handlePointerUp(): void {
    const pressed = this.#pressed
    this.#pressed = undefined
    const hasScrolled = pressed?.scrollTop !== this.#elements?.viewport.scrollTop
    if (this.#anchor === 'none' && pressed && !hasScrolled) this.#anchor = pressed.anchor
  }

  /**
   * When the user has scrolled back down to the end, keeps the end of the list in place again while messages change. If
   * the last answered prompt is at the top of the viewport, keeps that prompt in place instead.
   */
  #handleScroll(): void {
    const scrollTop = this.#elements?.viewport.scrollTop ?? 0
    const isScrollingDown = scrollTop > this.#lastScrollTop
    this.#lastScrollTop = scrollTop
    if (this.#anchor === 'none' && isScrollingDown && this.#distanceToEnd() < END_TOLERANCE) {
      const promptId = this.#answeredPromptId
      const isPromptAtTop = promptId && Math.abs(this.#distanceToMessage(promptId)) < END_TOLERANCE
      this.#anchor = isPromptAtTop ? { messageId: promptId } : 'end'
    }
    this.#updateState()
  }

  #updateState(): void {
    const isAtEnd = this.#distanceToEnd() < END_TOLERANCE
    const currentPromptId = this.#findCurrentPrompt(isAtEnd)
    if (isAtEnd === this.#state.isAtEnd && currentPromptId === this.#state.currentPromptId) return
    this.#state = { isAtEnd, currentPromptId }
    for (const listener of this.#listeners) listener()
  }

  /**
   * Returns the id of the prompt that the user is probably reading:
   *
   * - the prompt that is kept in place at the top of the viewport, if there is one
   * - at the end of the messages, the last prompt
   * - otherwise, the last prompt that begins above a line at one third of the viewport
   */
  #findCurrentPrompt(isAtEnd: boolean): string | undefined {
    if (!this.#elements) return
    const { viewport, list } = this.#elements
    const prompts = [...list.querySelectorAll<HTMLElement>('[data-prompt]')]
    const anchoredPrompt = prompts.find(({ dataset }) => this.#isAnchor(dataset.messageId))
    if (anchoredPrompt) return anchoredPrompt.dataset.messageId
    if (isAtEnd) return prompts.at(-1)?.dataset.messageId
    const readingLine = viewport.getBoundingClientRect().top + viewport.clientHeight / 3
    let [first, last] = [0, prompts.length - 1]
    while (first < last) {
      const middle = Math.ceil((first + last) / 2)
      if ((prompts[middle]?.getBoundingClientRect().top ?? 0) <= readingLine) first = middle
      else last = middle - 1
    }
    return prompts[first]?.dataset.messageId
  }
}
