/**
 * Returns whether the user has asked the system for reduced motion. Check this before you animate with JavaScript,
 * because the rule in `theme.css` only stops CSS animations.
 */
export function prefersReducedMotion(): boolean {
  return matchMedia('(prefers-reduced-motion: reduce)').matches
}
