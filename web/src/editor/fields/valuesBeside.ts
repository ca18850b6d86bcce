import { computed, inject, provide, shallowReactive, shallowRef, type InjectionKey, type Ref } from "vue";

// A field that takes values of earlier nodes.
export interface Taker {
  label: string;
  // Also the output of the field's own node.
  afterwards?: boolean;
  take: (expression: string, value: unknown) => void;
}

// The list of values that stands beside the fields of a wide panel.
interface ValuesBeside {
  shown: Readonly<Ref<boolean>>;
  takers: Set<Taker>;
  choose: (taker: Taker) => void;
  focus: () => void;
}

const key: InjectionKey<ValuesBeside> = Symbol("valuesBeside");

// Returns the field in which the cursor was last, else the first one: that gets what is picked.
export function provideValuesBeside(shown: Readonly<Ref<boolean>>, focus: () => void) {
  const takers = shallowReactive(new Set<Taker>());
  const chosen = shallowRef<Taker>();
  provide(key, { shown, takers, choose: (taker) => (chosen.value = taker), focus });
  return computed(() => (chosen.value && takers.has(chosen.value) ? chosen.value : [...takers][0]));
}

export const useValuesBeside = (): ValuesBeside | undefined => inject(key, undefined);
