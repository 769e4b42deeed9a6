import { useId } from 'react'
import { modelLogoPaths } from '../../art/model-logos.ts'

const logoByModel: Partial<Record<string, keyof typeof modelLogoPaths>> = {
  'deepseek-v4-1-flash': 'deepseek',
  'kimi-k3-1-pro': 'kimi',
  'glm-5-3': 'glm',
  'gemma4-31b': 'gemma',
}

interface ModelLogoProps {
  slug: string
  className?: string
  size?: number | string
  /** "mono" uses the colour of the text, "color" the logo's own colours, which only the Gemma logo has. */
  tone?: 'color' | 'mono'
}

export function ModelLogo({ slug, className, size = '1em', tone = 'color' }: ModelLogoProps) {
  const id = useId()
  const logo = logoByModel[slug]
  if (!logo) return null
  const isColoured = logo === 'gemma' && tone === 'color'
  return (
    <svg viewBox="0 0 24 24" width={size} height={size} fillRule="evenodd" aria-hidden className={className}>
      {isColoured && (
        <linearGradient id={id} x1="24%" x2="75%" y1="76%" y2="25%">
          <stop offset="0%" stopColor="#446eff" />
          <stop offset="37%" stopColor="#2e96ff" />
          <stop offset="83%" stopColor="#b1c5ff" />
        </linearGradient>
      )}
      <path d={modelLogoPaths[logo]} fill={isColoured ? `url(#${id})` : 'currentColor'} />
    </svg>
  )
}
