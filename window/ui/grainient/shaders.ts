export const vertexShader = /* glsl */ `#version 300 es
in vec2 position;
void main() {
  gl_Position = vec4(position, 0.0, 1.0);
}
`

/**
 * Computes the colour of each pixel: a pattern turned by noise and warped by sine waves, with blended colour bands and
 * film grain.
 */
export const fragmentShader = /* glsl */ `#version 300 es
precision highp float;

uniform float time;
uniform vec2 resolution;
uniform float timeSpeed;
uniform float colorBalance;
uniform float warpStrength;
uniform float warpFrequency;
uniform float warpSpeed;
uniform float warpAmplitude;
uniform float blendAngle;
uniform float blendSoftness;
uniform float rotationAmount;
uniform float noiseScale;
uniform float grainAmount;
uniform float grainScale;
uniform float grainAnimated;
uniform float contrast;
uniform float gamma;
uniform float saturation;
uniform vec2 center;
uniform float zoom;
uniform vec3 color1;
uniform vec3 color2;
uniform vec3 color3;

out vec4 pixel;

mat2 turn(float angle) {
  float c = cos(angle), s = sin(angle);
  return mat2(c, s, -s, c);
}

// Like the built-in smoothstep, which is undefined if "from" is larger than "to".
float smoothBetween(float from, float to, float value) {
  float u = clamp((value - from) / (to - from), 0.0, 1.0);
  return u * u * (3.0 - 2.0 * u);
}

vec2 gradient(vec2 corner) {
  vec2 m = vec2(dot(corner, vec2(2127.1, 81.17)), dot(corner, vec2(1269.5, 283.37)));
  return -1.0 + 2.0 * fract(sin(m) * 43758.5453);
}

float noise(vec2 q) {
  vec2 i = floor(q), f = q - i, u = f * f * (3.0 - 2.0 * f);
  float a = dot(gradient(i), f);
  float b = dot(gradient(i + vec2(1, 0)), f - vec2(1, 0));
  float c = dot(gradient(i + vec2(0, 1)), f - vec2(0, 1));
  float d = dot(gradient(i + vec2(1, 1)), f - vec2(1, 1));
  return 0.5 + 0.5 * mix(mix(a, b, u.x), mix(c, d, u.x), u.y);
}

void main() {
  float t = time * timeSpeed;
  vec2 uv = gl_FragCoord.xy / resolution;
  float ratio = resolution.x / resolution.y;
  vec2 p = (uv - 0.5 + center) / max(zoom, 0.001);

  float degree = noise(vec2(t * 0.1 * noiseScale, p.x * p.y * noiseScale));
  p.y /= ratio;
  p = turn(radians((degree - 0.5) * rotationAmount + 180.0)) * p;
  p.y *= ratio;

  float amplitude = warpAmplitude / max(warpStrength, 0.001);
  float phase = t * warpSpeed;
  p.x += sin(p.y * warpFrequency + phase) / amplitude;
  p.y += sin(p.x * warpFrequency * 1.5 + phase) / (amplitude * 0.5);

  float softness = max(blendSoftness, 0.0);
  float across = smoothBetween(
    -0.3 - colorBalance - softness, 0.2 - colorBalance + softness, (turn(radians(blendAngle)) * p).x);
  float down = smoothBetween(0.5 - colorBalance + softness, -0.3 - colorBalance - softness, p.y);
  vec3 color = mix(mix(color3, color2, across), mix(color2, color1, across), down);

  vec2 g = uv * max(grainScale, 0.001) + grainAnimated * time * 0.05;
  color += (fract(sin(dot(g, vec2(12.9898, 78.233))) * 43758.5453) - 0.5) * grainAmount;

  color = (color - 0.5) * contrast + 0.5;
  color = mix(vec3(dot(color, vec3(0.2126, 0.7152, 0.0722))), color, saturation);
  color = pow(max(color, 0.0), vec3(1.0 / max(gamma, 0.001)));
  pixel = vec4(clamp(color, 0.0, 1.0), 1.0);
}
`
