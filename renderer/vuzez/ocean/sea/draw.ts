/** Draws the figures of the sea, all at once. */
import { fragmentShader, vertexShader } from './shaders.ts'
import { speciesTable } from './species.ts'

/** Numbers of one figure: its rectangle, then `a`, `b` and `c` of the shader. */
const perFigure = 16
export const MOST_FIGURES = 32

export type Figure = readonly number[]
type Rectangle = readonly [x: number, y: number, width: number, height: number]

/** Which cells of the window are free. They begin in its upper left corner. */
export interface OceanMask {
  cols: number
  rows: number
  /** The edge of a cell. */
  cell: number
  /** Bit 0: closed. Anything else but 0: haze, without the net of light. */
  data: Uint8Array<ArrayBuffer>
  /** The transcript: only the wake passes there, and nowhere else. */
  channel: Rectangle | null
}

interface Frame {
  figures: readonly Figure[]
  /** Red, green and blue, each at most 1. */
  ink: readonly [number, number, number]
  width: number
  height: number
  dpr: number
}

export interface Drawing {
  uploadMask(mask: OceanMask): void
  draw(frame: Frame): void
}

/**
 * Null without a graphics card: the browser could do its work too, but would need all of a processor for it. Tests may let it.
 */
export function setupOceanDrawing(canvas: OffscreenCanvas, allowsSoftware = false): Drawing | null {
  const gl = canvas.getContext('webgl2', {
    alpha: true,
    premultipliedAlpha: true,
    antialias: false,
    depth: false,
    stencil: false,
    powerPreference: 'low-power',
    failIfMajorPerformanceCaveat: !allowsSoftware,
  })
  const program = gl && link(gl)
  if (!program) return null

  // biome-ignore lint/correctness/useHookAtTopLevel: WebGL's, not React's
  gl.useProgram(program)
  const place = (name: string) => gl.getUniformLocation(program, name)
  const [ink, view, dpr, maskInfo, channel] = ['ink', 'view', 'dpr', 'maskInfo', 'channel'].map(place)
  gl.uniform4fv(place('prof'), speciesTable())
  gl.uniform1i(place('mask'), 0)

  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([0, 0, 1, 0, 0, 1, 1, 1]), gl.STATIC_DRAW)
  gl.enableVertexAttribArray(0)
  gl.vertexAttribPointer(0, 2, gl.FLOAT, false, 0, 0)
  const numbers = new Float32Array(MOST_FIGURES * perFigure)
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
  gl.bufferData(gl.ARRAY_BUFFER, numbers.byteLength, gl.DYNAMIC_DRAW)
  for (let group = 0; group < 4; group++) {
    gl.enableVertexAttribArray(group + 1)
    gl.vertexAttribPointer(group + 1, 4, gl.FLOAT, false, perFigure * 4, group * 16)
    gl.vertexAttribDivisor(group + 1, 1)
  }

  gl.bindTexture(gl.TEXTURE_2D, gl.createTexture())
  for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER])
    gl.texParameteri(gl.TEXTURE_2D, filter, gl.NEAREST)
  for (const wrap of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) gl.texParameteri(gl.TEXTURE_2D, wrap, gl.CLAMP_TO_EDGE)
  gl.pixelStorei(gl.UNPACK_ALIGNMENT, 1)
  gl.enable(gl.BLEND)
  gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA)

  return {
    uploadMask({ cols, rows, cell, data, channel: free }) {
      const texels = data.map((kind) => (kind & 1 ? 255 : kind ? 64 : 0))
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.R8, cols, rows, 0, gl.RED, gl.UNSIGNED_BYTE, texels)
      gl.uniform3f(maskInfo!, cols, rows, cell)
      gl.uniform4fv(channel!, free ?? [0, 0, 0, 0])
    },
    draw(frame) {
      gl.viewport(0, 0, canvas.width, canvas.height)
      gl.clearColor(0, 0, 0, 0)
      gl.clear(gl.COLOR_BUFFER_BIT)
      if (frame.figures.length === 0) return
      numbers.set(frame.figures.flat())
      gl.bufferSubData(gl.ARRAY_BUFFER, 0, numbers)
      gl.uniform3fv(ink!, frame.ink)
      gl.uniform2f(view!, frame.width, frame.height)
      gl.uniform1f(dpr!, frame.dpr)
      gl.drawArraysInstanced(gl.TRIANGLE_STRIP, 0, 4, frame.figures.length)
    },
  }
}

function link(gl: WebGL2RenderingContext): WebGLProgram | null {
  const program = gl.createProgram()
  for (const [type, source] of [
    [gl.VERTEX_SHADER, vertexShader],
    [gl.FRAGMENT_SHADER, fragmentShader],
  ] as const) {
    const shader = gl.createShader(type)!
    gl.shaderSource(shader, source)
    gl.compileShader(shader)
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) {
      console.error(gl.getShaderInfoLog(shader))
      return null
    }
    gl.attachShader(program, shader)
  }
  gl.linkProgram(program)
  if (gl.getProgramParameter(program, gl.LINK_STATUS)) return program
  console.error(gl.getProgramInfoLog(program))
  return null
}
