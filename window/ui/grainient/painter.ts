import { Mesh, Program, Renderer, Triangle } from 'ogl'
import { type GrainientParameters, grainientDefaults, parseHexColor } from './parameters.ts'
import { fragmentShader, vertexShader } from './shaders.ts'

export interface Painter {
  canvas: HTMLCanvasElement
  /** False if the processor has to draw. A moving gradient would then keep several cores busy. */
  hasGraphicsCard: boolean
  /** Sets the size of the canvas in CSS pixels. */
  resize(width: number, height: number): void
  setParameters(parameters: GrainientParameters): void
  /** Draws one frame. `seconds` is the time in the animation; without it, the last time is used again. */
  draw(seconds?: number): void
  release(): void
}

/** Names of renderers that draw with the processor instead of a graphics card. */
const SOFTWARE_RENDERERS = /swiftshader|llvmpipe|softpipe|software|basic render/i

function getRendererName(gl: WebGLRenderingContext): string {
  const info = gl.getExtension('WEBGL_debug_renderer_info')
  return info ? gl.getParameter(info.UNMASKED_RENDERER_WEBGL) : ''
}

/** Creates a WebGL context that draws the gradient. Throws if the browser can't create one. */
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
  const setParameters = ({ centerX, centerY, ...parameters }: GrainientParameters) => {
    uniforms.center = { value: [centerX, centerY] }
    for (const [name, value] of Object.entries(parameters)) {
      uniforms[name] = { value: typeof value === 'string' ? parseHexColor(value) : Number(value) }
    }
  }
  setParameters(grainientDefaults)

  const program = new Program(gl, { vertex: vertexShader, fragment: fragmentShader, uniforms })
  const mesh = new Mesh(gl, { geometry: new Triangle(gl), program })

  return {
    canvas: gl.canvas,
    hasGraphicsCard: !SOFTWARE_RENDERERS.test(getRendererName(gl)),
    resize(width, height) {
      renderer.setSize(Math.max(1, width), Math.max(1, height))
      uniforms.resolution = { value: [gl.canvas.width, gl.canvas.height] }
    },
    setParameters,
    draw(seconds) {
      if (seconds !== undefined) uniforms.time = { value: seconds }
      renderer.render({ scene: mesh })
    },
    release() {
      gl.getExtension('WEBGL_lose_context')?.loseContext()
    },
  }
}
