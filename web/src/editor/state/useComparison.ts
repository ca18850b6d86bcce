import { computed, shallowRef, type Ref } from "vue";
import { compare } from "../../workflow/changes/difference";
import type { Node, Workflow } from "../../workflow/document";
import { boxOf } from "../../workflow/drawing/geometry";
import { freePlace } from "../../workflow/drawing/placing";

// The document beside an older one, while `older` is set.
export function useComparison(workflow: Ref<Workflow>) {
  const older = shallowRef<Workflow>();
  const differences = computed(() => (older.value ? compare(older.value, workflow.value) : []));
  const marks = computed(() => new Map(differences.value.map(({ node, kind }) => [node, kind])));

  // The nodes that are gone, as near to their old places as the others allow.
  const removed = computed(() => {
    const placed: Node[] = [];
    for (const node of older.value?.apps ?? []) {
      if (marks.value.get(node.instId) !== "removed") continue;
      const { x, y } = freePlace({ ...workflow.value, apps: [...workflow.value.apps, ...placed] }, boxOf(node));
      placed.push({ ...node, positions: [x, y] });
    }
    return placed;
  });

  return { older, differences, marks, removed };
}
