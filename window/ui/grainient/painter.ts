import { Mesh, Program, Renderer, Triangle } from 'ogl'
import { colorChannels, type GrainientParameters, grainientDefaults } from './parameters.ts'
import { fragmentShader, vertexShader } from './shaders.ts'

export interface Painter {
  canvas: HTMLCanvasElement
  /** Without a graphics card the processor draws, and a moving picture takes it several cores. */
  hasGraphicsCard: boolean
  /** The element's size in CSS pixels. */
  resize(width: number, height: number): void
  apply(parameters: GrainientParameters): void
  /** Draws one frame, at the last time unless a new one is given. */
  draw(seconds?: number): void
  release(): void
}

/** What the stand-ins for a graphics card call themselves. */
const SOFTWARE = /swiftshader|llvmpipe|softpipe|software|basic render/i

function nameRenderer(gl: WebGLRenderingContext): string {
  const info = gl.getExtension('WEBGL_debug_renderer_info')
  return info ? gl.getParameter(info.UNMASKED_RENDERER_WEBGL) : ''
}

/** One GPU context that draws the gradient; throws where there is none to be had. */
export function createPainter(): Painter {
  const renderer = new Renderer({
    webgl: 2,
    alpha: true,
    antialias: false,
    dpr: Math.min(window.devicePixelRatio || 1, 2),
  })
  const { gl } = renderer
  if (!renderer.isWebgl2) throw new Error('WebGL 2 is not available')

  const uniforms: Record<string, { value: unknown }> = {
    time: { value: 0 },
    resolution: { value: [1, 1] },
  }
  const apply = ({ centerX, centerY, ...parameters }: GrainientParameters) => {
    uniforms.center = { value: [centerX, centerY] }
    for (const [name, value] of Object.entries(parameters)) {
      uniforms[name] = { value: typeof value === 'string' ? colorChannels(value) : Number(value) }
    }
  }
  apply(grainientDefaults)

  const program = new Program(gl, { vertex: vertexShader, fragment: fragmentShader, uniforms })
  const mesh = new Mesh(gl, { geometry: new Triangle(gl), program })

  return {
    canvas: gl.canvas,
    hasGraphicsCard: !SOFTWARE.test(nameRenderer(gl)),
    resize(width, height) {
      renderer.setSize(Math.max(1, width), Math.max(1, height))
      uniforms.resolution = { value: [gl.canvas.width, gl.canvas.height] }
    },
    apply,
    draw(seconds) {
      if (seconds !== undefined) uniforms.time = { value: seconds }
      renderer.render({ scene: mesh })
    },
    release() {
      gl.getExtension('WEBGL_lose_context')?.loseContext()
    },
  }
}
