"""Adds entities and their relations to the relationship graph of a task."""

import sys

sys.dont_write_bytecode = True
import graph
from graph import Refusal

ALLOWED = ("entity_upserted", "relation_added", "world_cursor")


def relate(call, options):
    call.find_task(options)
    operations = graph.read_operations(options.ops)
    if any(operation.get("type") not in ALLOWED for operation in operations):
        raise Refusal("relation cannot change the path graph")
    with graph.locked(call.task.folder):
        known = call.task.load()
        if not known.has_relations:
            raise Refusal("relationship graph is off")
        if not operations:
            return
        known.apply_all(operations, "world")
        call.task.write_relations(known)
        call.task.write_json("failures.json", {**call.task.failures(), "worldCursor": known.world_cursor})
        call.committed = True


options = graph.Options()
options.add_argument("--ops", required=True, help="a JSON file with the operations")
graph.run("relation", options, relate)
