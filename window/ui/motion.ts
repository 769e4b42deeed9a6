/** For what moves by script: the style sheet's rule for reduced motion doesn't reach it. */
export function prefersReducedMotion(): boolean {
  return matchMedia('(prefers-reduced-motion: reduce)').matches
}
