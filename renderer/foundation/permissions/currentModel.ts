/** The model that the next message goes to. Its picker says so while it is shown, and the composer reads it. */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'

export interface CurrentModel {
  name: string
  /** It takes images. */
  images: boolean
}

const store = createStore<{ model: CurrentModel | null }>(() => ({ model: null }))

export function setCurrentModel(model: CurrentModel | null): void {
  const { model: known } = store.getState()
  if (model?.name !== known?.name || model?.images !== known?.images) store.setState({ model })
}

export const useCurrentModel = (): CurrentModel | null => useStore(store, ({ model }) => model)
