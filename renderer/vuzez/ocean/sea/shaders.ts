/** Every figure is a field of dots in one ink: the dots grow with the density below them. */
export const vertexShader = `#version 300 es
layout(location = 0) in vec2 corner;
layout(location = 1) in vec4 rect;
layout(location = 2) in vec4 a;
layout(location = 3) in vec4 b;
layout(location = 4) in vec4 c;
uniform vec2 view;
flat out vec4 vRect, vA, vB, vC;
out vec2 point;
void main() {
  point = rect.xy + corner * rect.zw;
  vRect = rect;
  vA = a;
  vB = b;
  vC = c;
  vec2 place = point / view * 2.0 - 1.0;
  gl_Position = vec4(place.x, -place.y, 0.0, 1.0);
}`

/**
 * `main` drops closed points first, then lets kind 5 paint only inside the channel and the other
 * kinds only outside it. Points beyond the mask count as open. `prof` holds 6 species of 9 vec4,
 * so another species needs a longer array. `station` blends the twelve outline values, four to a
 * vec4: u = 0.5 gives 5.5, halfway between stations 5 and 6, which are prof[first + 1][1] and [2].
 * `caustics` asks the mask at the middle of a dot, `main` at the point itself. The ink is
 * multiplied by alpha, so blending has to expect premultiplied colour.
 */
export const fragmentShader = `#version 300 es
precision highp float;
flat in vec4 vRect, vA, vB, vC;
in vec2 point;
uniform vec3 ink;
uniform float dpr;
uniform vec4 prof[54];
uniform sampler2D mask;
uniform vec3 maskInfo;
uniform vec4 channel;
out vec4 colour;

const float TURN = 6.28318530718;

float maskAt(vec2 p) {
  if (maskInfo.z <= 0.0) return 0.0;
  vec2 cell = floor(p / maskInfo.z);
  if (any(lessThan(cell, vec2(0.0))) || any(greaterThanEqual(cell, maskInfo.xy))) return 0.0;
  return texelFetch(mask, ivec2(cell), 0).r;
}

vec2 middleOf(vec2 p, float pitch) { return (floor(p / pitch) + 0.5) * pitch; }

float dotAt(vec2 p, vec2 middle, float pitch, float density) {
  if (density <= 0.04) return 0.0;
  float r = 0.5 * pitch * sqrt(clamp(density, 0.0, 1.0));
  float e = 0.6 / dpr;
  return 1.0 - smoothstep(r - e, r + e, distance(p, middle));
}

vec2 hash2(vec2 q) {
  return fract(sin(vec2(dot(q, vec2(127.1, 311.7)), dot(q, vec2(269.5, 183.3)))) * 43758.5453);
}

float net(vec2 p, float time) {
  p /= vec2(58.0, 26.0);
  vec2 cell = floor(p);
  float f1 = 8.0, f2 = 8.0;
  for (int x = -1; x <= 1; x++) for (int y = -1; y <= 1; y++) {
    vec2 g = cell + vec2(x, y);
    float d = distance(g + 0.5 + 0.42 * sin(0.6 * time + TURN * hash2(g)), p);
    if (d < f1) { f2 = f1; f1 = d; } else if (d < f2) f2 = d;
  }
  return 1.0 - smoothstep(0.0, 0.16, f2 - f1);
}

float caustics() {
  vec2 middle = middleOf(point, vA.w);
  if (maskAt(middle) > 0.1) return 0.0;
  float fall = pow(clamp(1.0 - middle.y / vB.y, 0.0, 1.0), 1.6);
  float aside = (middle.x - vB.z) / vB.w;
  return dotAt(point, middle, vA.w, 0.9 * net(middle, vB.x) * fall * (0.35 + 0.65 * exp(-aside * aside)));
}

float bubble() {
  float e = 0.6 / dpr;
  float away = abs(distance(point, vRect.xy + vRect.zw * 0.5) - (vRect.z * 0.5 - 0.9));
  return 1.0 - smoothstep(0.45 - e, 0.45 + e, away);
}

float wake() {
  vec2 local = point - vRect.xy;
  float u = local.x / vRect.z;
  float line = 8.0 + 4.0 * sin(7.0 * u);
  float feather = smoothstep(0.0, 0.48, u) * (1.0 - smoothstep(0.74, 1.0, u));
  float crest = 1.0 - smoothstep(0.6, 1.8, abs(local.y - line));
  float trail = 1.0 - smoothstep(0.4, 1.4, abs(local.y - line - 5.0 + 3.0 * u));
  return feather * max(crest, 0.6 * trail);
}

float station(int first, float u) {
  float at = clamp(u, 0.0, 1.0) * 11.0;
  int index = int(floor(at));
  int next = min(index + 1, 11);
  return mix(prof[first + index / 4][index % 4], prof[first + next / 4][next % 4], fract(at));
}

float animal() {
  int first = int(vB.x) * 9;
  float L = vC.x, pitch = vA.w;
  vec4 flipper = prof[first + 6], dorsal = prof[first + 7], fluke = prof[first + 8];
  float tusk = dorsal.w, box = L * (1.08 + tusk);
  float qx = vA.z > 0.0 ? point.x - vB.z : vB.z + box - point.x;
  float u = (1.06 * L - qx) / L;
  float v = (point.y - (vB.w + vC.w)) / L - 0.035 * u * u * sin(TURN * (0.7 * u - vB.y));
  vec2 bent = vec2(u, v) * L;
  vec2 middle = middleOf(bent, pitch);
  float cu = middle.x / L, cv = middle.y / L;
  float top = station(first, cu), bottom = station(first + 3, cu), density = 0.0;
  if (cu >= 0.0 && cu <= 1.0 && cv >= top && cv <= bottom) {
    float thick = max(bottom - top, 0.0001);
    float edge = 2.0 * min(cv - top, bottom - cv) / thick;
    density = mix(1.0, 0.16, (cv - top) / thick) * mix(0.4, 1.0, smoothstep(0.0, 0.35, edge));
  }
  if (dorsal.y > 0.001 && abs(cu - dorsal.x) < dorsal.z * 0.5) {
    float apex = dorsal.x + 0.2 * dorsal.z;
    float wide = cu < apex ? apex - (dorsal.x - dorsal.z * 0.5) : dorsal.x + dorsal.z * 0.5 - apex;
    if (cv < top && cv > top - dorsal.y * (1.0 - abs(cu - apex) / wide)) density = max(density, 0.95);
  }
  vec2 way = vec2(cos(flipper.z), sin(flipper.z));
  vec2 q = vec2(cu, cv) - vec2(flipper.x, station(first + 3, flipper.x) - 0.012);
  float along = dot(q, way), s = clamp(along, 0.0, flipper.y);
  if (along > -0.01 && along < flipper.y && distance(q, s * way) < flipper.w * (1.0 - s / flipper.y) + 0.006)
    density = max(density, 0.6);
  float tail = 0.5 * (station(first, 1.0) + station(first + 3, 1.0));
  if (abs(cv - tail) / fluke.x + abs(cu - 1.02) / (0.6 * fluke.y) < 1.0) density = max(density, 0.75);
  float head = 0.5 * (station(first, 0.0) + station(first + 3, 0.0));
  if (tusk > 0.0 && cu > -tusk && cu < 0.0 && abs(cv - head) < 0.5 * pitch / L) density = max(density, 0.85);
  float shown = smoothstep(vC.y, vC.y + 60.0, point.x) * (1.0 - smoothstep(vC.z - 60.0, vC.z, point.x));
  return dotAt(bent, middle, pitch, density) * shown;
}

void main() {
  int kind = int(vA.x + 0.5);
  bool isInside = all(greaterThanEqual(point, channel.xy)) && all(lessThan(point, channel.xy + channel.zw));
  if (maskAt(point) > 0.5 || isInside != (kind == 5)) discard;
  float cover = kind == 2 ? bubble() : kind == 3 ? animal() : kind == 4 ? caustics() : wake();
  float alpha = cover * vA.y;
  if (alpha <= 0.003) discard;
  colour = vec4(ink * alpha, alpha);
}`
