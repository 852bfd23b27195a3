/**
 * The large animals. `length` is in pixels, all else in lengths of the body, whose axis runs from the head at 0 to the tail at
 * 1. `upper` and `lower` are its outline at twelve even stations; less is higher.
 */
interface Species {
  id: string
  length: number
  upper: readonly number[]
  lower: readonly number[]
  /** Where it begins, its length, its angle towards belly and tail in degrees, and its width at the root. */
  flipper: readonly [at: number, length: number, angle: number, width: number]
  dorsal: readonly [at: number, height: number, width: number]
  fluke: readonly [height: number, width: number]
  tusk: number
}

export const OCEAN_SPECIES: readonly Species[] = [
  {
    id: 'blue',
    length: 340,
    upper: [-0.02, -0.05, -0.062, -0.068, -0.068, -0.064, -0.056, -0.045, -0.032, -0.02, -0.011, -0.006],
    lower: [0.022, 0.058, 0.072, 0.076, 0.072, 0.062, 0.048, 0.034, 0.022, 0.013, 0.008, 0.006],
    flipper: [0.24, 0.1, 62, 0.018],
    dorsal: [0.74, 0.022, 0.05],
    fluke: [0.075, 0.055],
    tusk: 0,
  },
  {
    id: 'humpback',
    length: 300,
    upper: [-0.03, -0.075, -0.095, -0.105, -0.105, -0.098, -0.085, -0.066, -0.045, -0.026, -0.013, -0.007],
    lower: [0.03, 0.08, 0.105, 0.115, 0.112, 0.1, 0.08, 0.058, 0.036, 0.02, 0.01, 0.007],
    flipper: [0.22, 0.33, 58, 0.03],
    dorsal: [0.64, 0.028, 0.07],
    fluke: [0.1, 0.06],
    tusk: 0,
  },
  {
    id: 'sperm',
    length: 280,
    upper: [-0.115, -0.12, -0.12, -0.12, -0.118, -0.11, -0.09, -0.065, -0.042, -0.024, -0.012, -0.007],
    lower: [0.075, 0.1, 0.11, 0.112, 0.11, 0.1, 0.082, 0.058, 0.036, 0.02, 0.01, 0.007],
    flipper: [0.32, 0.07, 70, 0.02],
    dorsal: [0.66, 0.018, 0.05],
    fluke: [0.09, 0.06],
    tusk: 0,
  },
  {
    id: 'orca',
    length: 230,
    upper: [-0.03, -0.08, -0.1, -0.11, -0.112, -0.105, -0.09, -0.07, -0.048, -0.028, -0.014, -0.008],
    lower: [0.04, 0.09, 0.112, 0.12, 0.115, 0.1, 0.08, 0.055, 0.034, 0.018, 0.01, 0.007],
    flipper: [0.26, 0.12, 55, 0.03],
    dorsal: [0.42, 0.21, 0.09],
    fluke: [0.1, 0.06],
    tusk: 0,
  },
  {
    id: 'beluga',
    length: 200,
    upper: [-0.05, -0.105, -0.12, -0.125, -0.122, -0.112, -0.095, -0.072, -0.05, -0.03, -0.016, -0.01],
    lower: [0.06, 0.1, 0.115, 0.12, 0.115, 0.104, 0.086, 0.062, 0.04, 0.022, 0.012, 0.009],
    flipper: [0.26, 0.1, 55, 0.03],
    dorsal: [0.5, 0, 0.01],
    fluke: [0.09, 0.06],
    tusk: 0,
  },
  {
    id: 'narwhal',
    length: 210,
    upper: [-0.03, -0.07, -0.085, -0.092, -0.092, -0.086, -0.074, -0.058, -0.04, -0.024, -0.012, -0.007],
    lower: [0.04, 0.075, 0.088, 0.092, 0.088, 0.078, 0.064, 0.046, 0.03, 0.017, 0.009, 0.006],
    flipper: [0.26, 0.08, 55, 0.025],
    dorsal: [0.55, 0.012, 0.1],
    fluke: [0.09, 0.06],
    tusk: 0.38,
  },
]

export const radians = (degrees: number) => (degrees * Math.PI) / 180

/** The table as the shader reads it: nine groups of four for each. */
export const speciesTable = (): Float32Array =>
  new Float32Array(
    OCEAN_SPECIES.flatMap(({ upper, lower, flipper, dorsal, fluke, tusk }) => {
      const [at, length, angle, width] = flipper
      return [...upper, ...lower, at, length, radians(angle), width, ...dorsal, tusk, ...fluke, 0, 0]
    }),
  )
