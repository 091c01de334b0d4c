/** Draws one uncompressed picture: three bytes a pixel, its first row the top of the screen. */
export type Paint = (width: number, height: number, pixels: Uint8Array) => void;

const CORNERS = `
attribute vec2 corner;
varying vec2 at;
void main() {
  at = vec2((corner.x + 1.0) / 2.0, (1.0 - corner.y) / 2.0);
  gl_Position = vec4(corner, 0.0, 1.0);
}`;
const COLOUR = `
precision mediump float;
uniform sampler2D picture;
varying vec2 at;
void main() { gl_FragColor = texture2D(picture, at); }`;

/** By the graphics card, and without one by hand. Null when the page can draw on the canvas in neither way. */
export function painterFor(canvas: HTMLCanvasElement): Paint | null {
  return (hasCard() ? byCard(canvas) : null) ?? byHand(canvas);
}

/** A card that is only played takes twice as long as drawing by hand. Which it is, only a canvas of its own can tell. */
function hasCard(): boolean {
  const gl = document.createElement('canvas').getContext('webgl', { failIfMajorPerformanceCaveat: true });
  const names = gl?.getExtension('WEBGL_debug_renderer_info');
  const card = String((names && gl?.getParameter(names.UNMASKED_RENDERER_WEBGL)) ?? '');
  gl?.getExtension('WEBGL_lose_context')?.loseContext();
  return gl !== null && !/swiftshader|llvmpipe|software/i.test(card);
}

function fit(canvas: HTMLCanvasElement, width: number, height: number): void {
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
}

function byCard(canvas: HTMLCanvasElement): Paint | null {
  const gl = canvas.getContext('webgl', { alpha: false, antialias: false, depth: false, desynchronized: true });
  if (!gl) return null;
  const program = gl.createProgram();
  for (const [kind, source] of [
    [gl.VERTEX_SHADER, CORNERS],
    [gl.FRAGMENT_SHADER, COLOUR],
  ] as const) {
    const shader = gl.createShader(kind);
    if (!shader) return null;
    gl.shaderSource(shader, source);
    gl.compileShader(shader);
    gl.attachShader(program, shader);
  }
  gl.linkProgram(program);
  if (!gl.getProgramParameter(program, gl.LINK_STATUS)) return null;
  gl.useProgram(program);
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 1, -1, -1, 1, 1, 1]), gl.STATIC_DRAW);
  const corner = gl.getAttribLocation(program, 'corner');
  gl.enableVertexAttribArray(corner);
  gl.vertexAttribPointer(corner, 2, gl.FLOAT, false, 0, 0);
  gl.bindTexture(gl.TEXTURE_2D, gl.createTexture());
  for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER])
    gl.texParameteri(gl.TEXTURE_2D, filter, gl.LINEAR);
  for (const edge of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T]) gl.texParameteri(gl.TEXTURE_2D, edge, gl.CLAMP_TO_EDGE);
  gl.pixelStorei(gl.UNPACK_ALIGNMENT, 1);
  return (width, height, pixels) => {
    fit(canvas, width, height);
    gl.viewport(0, 0, width, height);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGB, width, height, 0, gl.RGB, gl.UNSIGNED_BYTE, pixels);
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
  };
}

function byHand(canvas: HTMLCanvasElement): Paint | null {
  const context = canvas.getContext('2d', { alpha: false });
  if (!context) return null;
  let image = new ImageData(1, 1);
  return (width, height, pixels) => {
    fit(canvas, width, height);
    if (image.width !== width || image.height !== height) image = new ImageData(width, height);
    addAlpha(pixels, new Uint32Array(image.data.buffer));
    context.putImageData(image, 0, 0);
  };
}

const OPAQUE = 0xff000000;

/** From three bytes a pixel to four. Four pixels are three whole words: so it takes half as long as byte by byte. */
export function addAlpha(pixels: Uint8Array, to: Uint32Array): void {
  const given = pixels.byteOffset % 4 === 0 ? pixels : pixels.slice();
  const words = new Uint32Array(given.buffer, given.byteOffset, given.length >> 2);
  const whole = to.length & ~3;
  for (let at = 0, from = 0; at < whole; at += 4, from += 3) {
    const a = words[from]!;
    const b = words[from + 1]!;
    const c = words[from + 2]!;
    to[at] = OPAQUE | a;
    to[at + 1] = OPAQUE | (a >>> 24) | (b << 8);
    to[at + 2] = OPAQUE | (b >>> 16) | (c << 16);
    to[at + 3] = OPAQUE | (c >>> 8);
  }
  for (let at = whole; at < to.length; at++) {
    const from = at * 3;
    to[at] = OPAQUE | (given[from + 2]! << 16) | (given[from + 1]! << 8) | given[from]!;
  }
}
