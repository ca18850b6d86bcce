import { computed, onScopeDispose, ref } from "vue";
import { recall, remember } from "../../state/stored";

// Whether the panel of a node is wide. This browser remembers the choice, which counts where the window has the room.
export function useWidePanel() {
  const wanted = ref(recall("panel") === "wide");
  const room = matchMedia("(min-width: 1100px)");
  const hasRoom = ref(room.matches);
  room.onchange = () => (hasRoom.value = room.matches);
  onScopeDispose(() => (room.onchange = null));

  function toggle() {
    wanted.value = !wanted.value;
    remember("panel", wanted.value ? "wide" : "narrow");
  }

  return { wide: computed(() => wanted.value && hasRoom.value), hasRoom, toggle };
}
