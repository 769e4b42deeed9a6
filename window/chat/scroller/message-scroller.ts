/**
 * Keeps a reflection still while its messages come, grow and change. It holds a place: the end, or a message at the top of
 * the view. Each correction is made before the next picture is drawn, so nothing is ever seen to jump.
 *
 * While a reply is written its prompt is that place, with room under it: the answer appears there from its first line, and
 * nothing moves. Only the reader's own movement lets go of a place, and the end takes hold of them again. The distance from
 * the end would be no sign: it also changes when a message grows.
 */

import { prefersReducedMotion } from '../../ui/motion.ts'

type Place = { messageId: string } | 'end' | 'free'

export interface ScrollerState {
  isAtEnd: boolean
  /** The prompt whose answer is in view. */
  currentPromptId: string | undefined
}

interface Elements {
  /** Scrolls. */
  view: HTMLElement
  /** Holds the messages: each has `data-message-id`, and prompts `data-prompt`. */
  list: HTMLElement
  /** Follows the list. It alone hears how high the composer is: told to all of a long chat, that held up each new line. */
  room: HTMLElement
}

/** Between the top of the view and a message that is held there, and between the end and the composer. */
export const MESSAGE_GAP = 24
const AT_END = 8
const GLIDE_MS = 300
const SCROLLING_KEYS = new Set(['PageUp', 'PageDown', 'Home', 'End', 'ArrowUp', 'ArrowDown', ' ', 'Tab'])

export class MessageScroller {
  #elements: Elements | undefined
  #place: Place
  /** Has room under it. */
  #answeredId: string | undefined
  #dockHeight = 0
  #gliding: number | undefined
  #lastTop = 0
  #pressed: { place: Place; top: number } | undefined
  #state: ScrollerState = { isAtEnd: true, currentPromptId: undefined }
  readonly #listeners = new Set<() => void>()

  constructor(startAt: string | undefined) {
    this.#place = startAt ? { messageId: startAt } : 'end'
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  readonly getState = (): ScrollerState => this.#state

  /** Answers how to let go of the elements. */
  attach(elements: Elements): () => void {
    const { view, list } = elements
    this.#elements = elements
    if (!this.#isThere(this.#place)) this.#place = 'end'
    this.setDockHeight(this.#dockHeight)
    // The room isn't watched: only this changes it.
    const observer = new ResizeObserver(() => this.#settle())
    observer.observe(list)
    observer.observe(view)

    const listening = new AbortController()
    const options = { signal: listening.signal, passive: true }
    const letGo = () => this.#letGo()
    view.addEventListener('wheel', letGo, options)
    view.addEventListener('touchmove', letGo, options)
    view.addEventListener('keydown', ({ key }) => SCROLLING_KEYS.has(key) && letGo(), options)
    view.parentElement?.addEventListener('pointerdown', () => this.#press(), options) // with the scroll bar beside the view
    window.addEventListener('pointerup', () => this.#release(), options)
    view.addEventListener('scroll', () => this.#noticeScroll(), options)
    return () => {
      observer.disconnect()
      listening.abort()
      this.#stopGliding()
      this.#elements = undefined
    }
  }

  /** The composer lies over the end of the view. */
  setDockHeight(height: number): void {
    const wasAtEnd = this.#distanceToEnd() < AT_END
    this.#dockHeight = height
    if (this.#elements) this.#elements.room.style.marginBottom = `${height}px`
    this.#settle()
    if (wasAtEnd && this.#place === 'free') this.#move(this.#distanceToEnd())
  }

  /** Whoever follows the conversation gets this prompt to the top of the view, for its answer. */
  showAnswering(promptId: string, isSmooth: boolean): void {
    const isFollowing = this.#place === 'end' || this.#isAt(this.#answeredId)
    this.#answeredId = promptId
    if (isFollowing) this.scrollToMessage(promptId, isSmooth)
    else this.#settle()
  }

  scrollToMessage(messageId: string, isSmooth = false): void {
    this.#goTo({ messageId }, isSmooth)
  }

  scrollToEnd(isSmooth = false): void {
    this.#goTo('end', isSmooth)
  }

  #goTo(place: Place, isSmooth: boolean): void {
    this.#stopGliding()
    this.#place = this.#isThere(place) ? place : 'end'
    if (isSmooth && !prefersReducedMotion()) this.#glide()
    this.#settle()
  }

  /** Heights change on the way, so the aim is taken anew for each picture. */
  #glide(): void {
    const height = this.#elements?.view.clientHeight ?? 0
    const far = this.#distance()
    if (Math.abs(far) > 2 * height) this.#move(far - Math.sign(far) * height)
    const began = performance.now()
    const step = () => {
      const part = (performance.now() - began) / GLIDE_MS
      this.#gliding = part < 1 ? requestAnimationFrame(step) : undefined
      this.#move(this.#distance() * (part < 1 ? 0.12 + part / 2 : 1))
    }
    this.#gliding = requestAnimationFrame(step)
  }

  #stopGliding(): void {
    if (this.#gliding !== undefined) cancelAnimationFrame(this.#gliding)
    this.#gliding = undefined
  }

  #settle(): void {
    if (!this.#elements?.view.clientHeight) return // hidden: everything stays as it was left
    this.#makeRoom(this.#elements)
    if (this.#gliding === undefined) this.#move(this.#distance())
    this.#noteState()
  }

  /** As much as the prompt needs to stand at the top of the view when that is at its end. */
  #makeRoom({ view, room }: Elements): void {
    const prompt = this.#find(this.#answeredId)
    const used = prompt ? room.getBoundingClientRect().top - prompt.getBoundingClientRect().top : view.clientHeight
    room.style.height = `${Math.max(0, view.clientHeight - this.#dockHeight - 2 * MESSAGE_GAP - used)}px`
  }

  #move(distance: number): void {
    if (this.#elements && Math.abs(distance) >= 0.5) this.#elements.view.scrollTop += distance
  }

  /** From the place that is held. */
  #distance(): number {
    if (this.#place === 'free') return 0
    return this.#place === 'end' ? this.#distanceToEnd() : this.#distanceTo(this.#place.messageId)
  }

  #distanceToEnd(): number {
    if (!this.#elements) return 0
    const { scrollHeight, clientHeight, scrollTop } = this.#elements.view
    return scrollHeight - clientHeight - scrollTop
  }

  #distanceTo(messageId: string): number {
    const message = this.#find(messageId)
    if (!this.#elements || !message) return 0
    return message.getBoundingClientRect().top - this.#elements.view.getBoundingClientRect().top - MESSAGE_GAP
  }

  #find(messageId: string | undefined): Element | null {
    if (!messageId || !this.#elements) return null
    return this.#elements.list.querySelector(`[data-message-id="${CSS.escape(messageId)}"]`)
  }

  #isAt(messageId: string | undefined): boolean {
    return typeof this.#place === 'object' && this.#place.messageId === messageId
  }

  #isThere(place: Place): boolean {
    return !this.#elements || typeof place === 'string' || this.#find(place.messageId) !== null
  }

  #letGo(): void {
    this.#stopGliding()
    this.#place = 'free'
  }

  /** The pointer may drag the view along, or only choose something in it. */
  #press(): void {
    this.#pressed = { place: this.#place, top: this.#elements?.view.scrollTop ?? 0 }
    this.#letGo()
  }

  #release(): void {
    const pressed = this.#pressed
    this.#pressed = undefined
    if (this.#place === 'free' && pressed && pressed.top === this.#elements?.view.scrollTop) this.#place = pressed.place
  }

  #noticeScroll(): void {
    const top = this.#elements?.view.scrollTop ?? 0
    const isBackAtEnd = this.#place === 'free' && top > this.#lastTop && this.#distanceToEnd() < AT_END
    this.#lastTop = top
    if (isBackAtEnd) {
      const isAtPrompt = this.#answeredId && Math.abs(this.#distanceTo(this.#answeredId)) < AT_END
      this.#place = isAtPrompt && this.#answeredId ? { messageId: this.#answeredId } : 'end'
    }
    this.#noteState()
  }

  #noteState(): void {
    const isAtEnd = this.#distanceToEnd() < AT_END
    const currentPromptId = this.#findCurrentPrompt(isAtEnd)
    if (isAtEnd === this.#state.isAtEnd && currentPromptId === this.#state.currentPromptId) return
    this.#state = { isAtEnd, currentPromptId }
    for (const listener of this.#listeners) listener()
  }

  /** The one that is held, the last one at the end, and otherwise the last that begins in the upper third of the view. */
  #findCurrentPrompt(isAtEnd: boolean): string | undefined {
    if (!this.#elements) return
    const { view, list } = this.#elements
    const prompts = [...list.querySelectorAll<HTMLElement>('[data-prompt]')]
    const held = prompts.find(({ dataset }) => this.#isAt(dataset.messageId))
    if (held) return held.dataset.messageId
    if (isAtEnd) return prompts.at(-1)?.dataset.messageId
    const line = view.getBoundingClientRect().top + view.clientHeight / 3
    let [first, last] = [0, prompts.length - 1]
    while (first < last) {
      const middle = Math.ceil((first + last) / 2)
      if ((prompts[middle]?.getBoundingClientRect().top ?? 0) <= line) first = middle
      else last = middle - 1
    }
    return prompts[first]?.dataset.messageId
  }
}
