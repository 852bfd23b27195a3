import { expect, it } from 'vitest'
import { schemaForModel } from './schema.ts'

const object = (properties: object, more = {}) => ({ type: 'object', properties, ...more })

it('puts a schema together from its parts', () => {
  const $defs = { place: object({ city: { type: 'string' } }, { required: ['city'] }) }
  const given = object(
    { from: { $ref: '#/$defs/place', description: 'Where it begins' }, how: { const: 'train' } },
    { $defs, allOf: [object({ to: { $ref: '#/$defs/place' } }, { required: ['to'] })], required: ['from'] },
  )
  expect(schemaForModel(given)).toEqual(
    object(
      { from: { ...$defs.place, description: 'Where it begins' }, how: { enum: ['train'] }, to: $defs.place },
      { required: ['from', 'to'] },
    ),
  )
})

it('leaves out what would spoil the whole request', () => {
  const properties = {
    'no name': { type: 'string' },
    amount: { type: 'money', enum: [], description: 5, format: {} },
    names: { type: ['array', 'array'], items: { type: 'string', description: 'cut \ud83d' } },
  }
  expect(schemaForModel(object(properties, { required: ['no name', 'names', 'names', 'lost'] }))).toEqual(
    object(
      { amount: {}, names: { type: ['array'], items: { type: 'string', description: 'cut \ufffd' } } },
      { required: ['names'] },
    ),
  )
})

it('ends with one that leads to itself in many places, or grows with each step', () => {
  const many = (name: string) => Object.fromEntries([...'abcdefgh'].map((key) => [key, { $ref: `#/$defs/${name}` }]))
  const $defs = Object.fromEntries(Array.from({ length: 12 }, (_, at) => [at, object(many(`${at + 1}`))]))
  const tree = object(many('tree'), { description: 'a tree' })
  for (const start of ['0', 'tree']) {
    const simple = schemaForModel(object({ start: { $ref: `#/$defs/${start}` } }, { $defs: { ...$defs, tree } }))
    expect(JSON.stringify(simple).length).toBeLessThan(100_000)
  }
})
