"""The graph of one goal: its rules, the files of its task folder, and the receipts of the scripts that change it.

Each of the three goal skills has its own copy of this file and uses nothing of the others.
"""

import argparse
import contextlib
import datetime
import fcntl
import json
import math
import os
import re
import stat
import sys

try:
    import yaml
except ImportError:
    yaml = None

ORIGIN = "fact_origin"
FINAL_GOAL = "goal_final"
MOST_FAILURES = 2  # of a step, before it is left to the planner

# The only notes that end a part of the loop.
NO_STEP = "没有可做的 step"  # no step to do
NO_DIRECTION = "没有新方向"  # no new direction
PROVEN = "最终标准已被证明"  # the final criterion is proven
NO_TASK = "没有进行中的任务：确认 --work-dir，或用 begin.py 新建任务"  # no task in progress

PRIORITIES = ("high", "normal", "low")
DATA_TYPES = {
    "string": lambda value: isinstance(value, str),
    "number": lambda value: isinstance(value, (int, float)) and not isinstance(value, bool),
    "integer": lambda value: isinstance(value, int) and not isinstance(value, bool),
    "boolean": lambda value: isinstance(value, bool),
    "object": lambda value: isinstance(value, dict),
    "array": lambda value: isinstance(value, list),
    "null": lambda value: value is None,
}
WITHOUT_DATA = ("false_positive", "ignored")  # verdicts on a finding


class Refusal(Exception):
    """Says why something can't be done."""


def text(value):
    """A text without blanks around it. Whatever isn't valid Unicode could not be stored."""
    if value is None:
        return ""
    if isinstance(value, bool) or not isinstance(value, (str, int, float)):
        raise Refusal(f"a text is expected, not {json.dumps(value, ensure_ascii=False, default=str)}")
    return str(value).encode("utf-8", "replace").decode("utf-8").strip()


def needed(record, key):
    value = text(record.get(key))
    if not value:
        raise Refusal(f"{key} is required")
    return value


def texts(value, key):
    """A list of texts; blank ones and repeats are dropped."""
    if value is None:
        return []
    if not isinstance(value, list):
        raise Refusal(f"{key} must be a list of texts")
    return list(dict.fromkeys(filter(None, map(text, value))))


def records(value, key):
    if value is None:
        return []
    if not isinstance(value, list) or not all(isinstance(each, dict) for each in value):
        raise Refusal(f"{key} must be a list of objects")
    return value


def flat(value, key):
    """Properties: a name each, with a text, a number or a boolean."""
    if value is None:
        return {}
    if not isinstance(value, dict) or not all(isinstance(each, (str, int, float, bool)) for each in value.values()):
        raise Refusal(f"{key} must be an object of texts, numbers and booleans")
    return {text(name): text(each) if isinstance(each, str) else each for name, each in value.items()}


def now():
    return datetime.datetime.now(datetime.timezone.utc).strftime("%Y-%m-%dT%H:%M:%SZ")


def without_empty(record, *keys):
    """Leaves out those of the keys that have nothing to say."""
    return {key: value for key, value in record.items() if key not in keys or value not in ("", [], {}, None)}


def check_finding_types(types):
    if not isinstance(types, dict):
        raise Refusal("finding types must be an object")
    for name, kind in types.items():
        if not isinstance(name, str) or not name.strip():
            raise Refusal("a finding type needs a name")
        if not isinstance(kind, dict) or not isinstance(kind.get("description"), str) or not kind["description"].strip():
            raise Refusal(f"finding type {name} needs a description")
        schema = kind.get("data")
        if not isinstance(schema, dict) or schema.get("type", "object") != "object":
            raise Refusal(f"finding type {name} needs data: the JSON Schema of an object")
        properties = schema.get("properties", {})
        if not isinstance(properties, dict) or not isinstance(schema.get("required", []), list):
            raise Refusal(f"finding type {name}: properties must be an object, and required a list")
        if not all(isinstance(key, str) for key in schema.get("required", [])):
            raise Refusal(f"finding type {name}: required must be a list of names")
        for key, each in properties.items():
            if not isinstance(each, dict) or not each or each.get("type") not in (None, *DATA_TYPES):
                raise Refusal(f"finding type {name}: property {key} needs a schema with a type: {', '.join(DATA_TYPES)}")


def check_data(kind, data, schema):
    if not isinstance(data, dict):
        raise Refusal(f"the data of a finding of the kind {kind} must be an object")
    properties = schema.get("properties", {})
    for key in schema.get("required", []):
        if key not in data:
            raise Refusal(f"the data of a finding of the kind {kind} lacks {key}")
    for key, value in data.items():
        if key not in properties:
            raise Refusal(f"the kind {kind} declares no {key}")
        wanted = properties[key].get("type")
        if wanted and not DATA_TYPES[wanted](value):
            raise Refusal(f"{key} of a finding of the kind {kind} must be of the type {wanted}")


class Graph:
    """Facts, the steps that lead from some facts to a new one, and the goals that facts satisfy. Beside them there may
    be entities and their relations. Whatever changes is an operation, which the graph's rules allow or refuse."""

    def __init__(self):
        self.title = ""
        self.finding_types = {}
        self.facts = {}
        self.findings = {}
        self.steps = {}
        self.goals = {}
        self.entities = {}
        self.relations = {}  # by (from, type, to)
        self.has_relations = False
        self.world_cursor = ""
        self.last_numbers = {}

    def apply(self, operation, author, stored=None):
        """A stored entry that is read back keeps its id and its time."""
        kind = operation.get("type")
        if not isinstance(kind, str) or kind not in self.OPERATIONS:
            raise Refusal(f"unknown operation type: {kind}")
        self.OPERATIONS[kind](self, operation, author, stored or {})

    def apply_all(self, operations, author):
        for number, operation in enumerate(operations, 1):
            try:
                self.apply(operation, author)
            except Refusal as refusal:
                raise Refusal(f"{refusal} (operation {number}: {operation.get('type')})") from None

    def open_steps(self):
        return [step for step in self.steps.values() if step["state"] == "open"]

    def is_proven(self):
        return bool(self.goals.get(FINAL_GOAL, {}).get("satisfiedBy"))

    def _new_id(self, prefix, taken, stored, fixed=""):
        new = text(stored.get("id")) or fixed
        if not new:
            self.last_numbers[prefix] = self.last_numbers.get(prefix, 0) + 1
            return f"{prefix}_{self.last_numbers[prefix]:03}"
        if new in taken:
            raise Refusal(f"there is a {new} already")
        if number := re.fullmatch(rf"{prefix}_(\d+)", new):
            self.last_numbers[prefix] = max(self.last_numbers.get(prefix, 0), int(number[1]))
        return new

    def _facts_in(self, operation, key):
        ids = texts(operation.get(key), key)
        if not ids:
            raise Refusal(f"{key} must name at least one fact")
        for each in ids:
            if each not in self.facts:
                raise Refusal(f"{key} refers to a missing fact: {each}")
        return ids

    def _open_step(self, operation, key="stepId"):
        step = self.steps.get(needed(operation, key))
        if not step:
            raise Refusal(f"{key} refers to a missing step: {operation[key]}")
        if step["state"] != "open":
            raise Refusal(f"step {step['id']} has already ended ({step['state']})")
        return step

    def _goal(self, operation):
        goal = self.goals.get(needed(operation, "goalId"))
        if not goal:
            raise Refusal(f"goalId refers to a missing goal: {operation['goalId']}")
        return goal

    def _project_created(self, operation, author, stored):
        if self.title:
            raise Refusal("the project is there already")
        types = operation.get("findingTypes") or {}
        check_finding_types(types)
        self.title, self.finding_types = needed(operation, "title"), types

    def _finding(self, record):
        kind = text(record.get("kind") or record.get("type"))
        if kind not in self.finding_types:
            declared = ", ".join(self.finding_types) or "none"
            raise Refusal(f"a finding is of an undeclared kind: {kind} (declared: {declared})")
        verdict = text(record.get("verdict"))
        data = record.get("data") or {}
        if verdict not in WITHOUT_DATA:
            check_data(kind, data, self.finding_types[kind]["data"])
        return {"kind": kind, "title": needed(record, "title"), "verdict": verdict, "data": data}

    def _fact_added(self, operation, author, stored):
        title = needed(operation, "title")
        step = self._open_step(operation, "producedBy") if text(operation.get("producedBy")) else None
        if not step and any(not fact["producedBy"] for fact in self.facts.values()):
            raise Refusal("the origin is there already: every other fact is produced by a step")
        entries = records(operation.get("findings"), "findings")
        found = list(map(self._finding, entries))
        fact_id = self._new_id("fact", self.facts, stored, "" if step else ORIGIN)
        ids = []
        for entry, finding in zip(entries, found):
            ids.append(self._new_id("find", self.findings, entry if stored else {}))
            self.findings[ids[-1]] = {"id": ids[-1], **finding, "factId": fact_id}
        self.facts[fact_id] = {
            "id": fact_id,
            "title": title,
            "content": text(operation.get("content")),
            "createdAt": text(stored.get("createdAt")) or now(),
            "producedBy": step["id"] if step else "",
            "findings": ids,
        }
        if step:
            step.update(state="done", to=fact_id)

    def _goal_added(self, operation, author, stored):
        kind = text(operation.get("kind")) or "sub"
        if kind not in ("final", "sub"):
            raise Refusal("the kind of a goal must be final or sub")
        if kind == "final" and FINAL_GOAL in self.goals:
            raise Refusal("there can be only one final goal")
        criterion = needed(operation, "criterion")
        goal_id = self._new_id("goal", self.goals, stored, FINAL_GOAL if kind == "final" else "")
        self.goals[goal_id] = {
            "id": goal_id,
            "kind": kind,
            "criterion": criterion,
            "createdAt": text(stored.get("createdAt")) or now(),
            "satisfiedBy": [],
            "satisfiedReason": "",
            "satisfiedAt": "",
        }

    def _goal_criterion_changed(self, operation, author, stored):
        goal = self._goal(operation)
        if goal["kind"] == "final" and author != "human":
            raise Refusal("only the user may change the final criterion")
        goal["criterion"] = needed(operation, "criterion")

    def _goal_satisfied(self, operation, author, stored):
        goal = self._goal(operation)
        if goal["satisfiedBy"]:
            raise Refusal(f"goal {goal['id']} is satisfied already")
        proof, reason = self._facts_in(operation, "satisfiedBy"), needed(operation, "reason")
        goal.update(satisfiedBy=proof, satisfiedReason=reason, satisfiedAt=text(stored.get("satisfiedAt")) or now())

    def _goal_reverted(self, operation, author, stored):
        goal = self._goal(operation)
        if not goal["satisfiedBy"]:
            raise Refusal(f"goal {goal['id']} isn't satisfied")
        needed(operation, "reason")
        goal.update(satisfiedBy=[], satisfiedReason="", satisfiedAt="")

    def _goal_removed(self, operation, author, stored):
        goal = self._goal(operation)
        if goal["kind"] == "final":
            raise Refusal("the final goal can't be removed")
        del self.goals[goal["id"]]

    def _step_opened(self, operation, author, stored):
        actor, priority = text(operation.get("actor")) or "agent", text(operation.get("priority")) or "normal"
        if actor not in ("agent", "human"):
            raise Refusal("the actor of a step must be agent or human")
        if priority not in PRIORITIES:
            raise Refusal(f"priority must be one of {', '.join(PRIORITIES)}")
        start, action = self._facts_in(operation, "from"), needed(operation, "action")
        step_id = self._new_id("step", self.steps, stored)
        self.steps[step_id] = {
            "id": step_id,
            "from": start,
            "action": action,
            "actor": actor,
            "priority": priority,
            "state": "open",
            "createdAt": text(stored.get("createdAt")) or now(),
            "to": "",
            "reason": "",
        }

    def _step_dropped(self, operation, author, stored):
        self._open_step(operation).update(reason=needed(operation, "reason"), state="dropped")

    def _step_priority_changed(self, operation, author, stored):
        if operation.get("priority") not in PRIORITIES:
            raise Refusal(f"priority must be one of {', '.join(PRIORITIES)}")
        self._open_step(operation)["priority"] = operation["priority"]

    def _entity_upserted(self, operation, author, stored):
        entity_id, kind = needed(operation, "entityId"), needed(operation, "entityKind")
        name = needed(operation, "entityName")
        props = flat(operation.get("entityProps"), "entityProps")
        sources = texts(operation.get("entitySources"), "entitySources")
        entity = self.entities.setdefault(entity_id, {"id": entity_id, "props": {}, "sources": []})
        entity.update(kind=kind, name=name, props={**entity["props"], **props})
        entity["sources"] = list(dict.fromkeys(entity["sources"] + sources))

    def _relation_added(self, operation, author, stored):
        start, kind, end = (needed(operation, key) for key in ("relFrom", "relType", "relTo"))
        for each in (start, end):
            if each not in self.entities:
                raise Refusal(f"a relation refers to a missing entity: {each}")
        props, source = flat(operation.get("relProps"), "relProps"), text(operation.get("relSource"))
        new = {"from": start, "type": kind, "to": end, "source": "", "props": {}}
        relation = self.relations.setdefault((start, kind, end), new)
        relation["props"].update(props)
        relation["source"] = relation["source"] or source

    def _world_cursor(self, operation, author, stored):
        fact_id = needed(operation, "worldCursor")
        if fact_id not in self.facts:
            raise Refusal(f"worldCursor refers to a missing fact: {fact_id}")
        self.world_cursor = fact_id

    OPERATIONS = {
        "project_created": _project_created,
        "fact_added": _fact_added,
        "goal_added": _goal_added,
        "goal_criterion_changed": _goal_criterion_changed,
        "goal_satisfied": _goal_satisfied,
        "goal_reverted": _goal_reverted,
        "goal_removed": _goal_removed,
        "step_opened": _step_opened,
        "step_dropped": _step_dropped,
        "step_priority_changed": _step_priority_changed,
        "entity_upserted": _entity_upserted,
        "relation_added": _relation_added,
        "world_cursor": _world_cursor,
    }

    def snapshot(self):
        """What the receipts show."""
        of_goal = ("id", "kind", "criterion", "satisfiedBy", "createdAt")
        return {
            "title": self.title,
            "facts": self.facts,
            "factOrder": list(self.facts),
            "steps": self.steps,
            "stepOrder": list(self.steps),
            "targets": {key: {name: goal[name] for name in of_goal} for key, goal in self.goals.items()},
            "targetOrder": list(self.goals),
            "findings": self.findings,
            "findingTypes": self.finding_types,
            "worldEnabled": self.has_relations,
            "worldEntities": self.entities,
            "worldOrder": list(self.entities),
            "worldRelations": [without_empty(relation, "props") for relation in self.relations.values()],
        }

    def path_document(self):
        """What path.yaml holds."""

        def finding(finding_id):
            entry = {key: value for key, value in self.findings[finding_id].items() if key != "factId"}
            if entry["verdict"] in WITHOUT_DATA:
                del entry["data"]
            return without_empty(entry, "verdict")

        def fact(entry):
            return without_empty({**entry, "findings": list(map(finding, entry["findings"]))}, "producedBy", "findings")

        document = {
            "title": self.title,
            "facts": [fact(entry) for entry in self.facts.values()],
            "steps": [without_empty(entry, "to", "reason") for entry in self.steps.values()],
            "goals": [
                without_empty(entry, "satisfiedBy", "satisfiedReason", "satisfiedAt") for entry in self.goals.values()
            ],
            "findingTypes": self.finding_types,
        }
        return without_empty(document, "findingTypes")

    def relation_document(self):
        """What relation.yaml holds."""
        edges = {}
        for relation in self.relations.values():
            edge = {key: relation[key] for key in ("type", "to", "source", "props")}
            edges.setdefault(relation["from"], []).append(without_empty(edge, "source", "props"))
        order = ("id", "kind", "name", "props", "sources")
        return {
            "entities": [
                without_empty({**{key: entity[key] for key in order}, "edges": edges.get(entity["id"])}, *order, "edges")
                for entity in self.entities.values()
            ]
        }


def in_order(facts, steps):
    """A step comes after the facts from which it starts, and a fact after the step that produced it. What can't be
    ordered follows at the end, where the graph refuses it."""
    waiting = [(entry, "facts", at, [entry.get("producedBy")]) for at, entry in enumerate(facts)]
    waiting += [(entry, "steps", at, texts(entry.get("from"), "from")) for at, entry in enumerate(steps)]
    # Nearly all are in order then.
    waiting.sort(key=lambda each: str(each[0].get("createdAt")))
    placed = {"None"}
    while waiting:
        left = []
        for entry, name, at, needs in waiting:
            if all(str(each) in placed for each in needs):
                placed.add(str(entry.get("id")))
                yield entry, name, at
            else:
                left.append((entry, name, at, needs))
        if len(left) == len(waiting):
            yield from (each[:3] for each in left)
            return
        waiting = left


def sorted_like(stored, entries):
    places = {text(entry.get("id")): at for at, entry in enumerate(stored)}
    return dict(sorted(entries.items(), key=lambda entry: places.get(entry[0], len(places))))


def restore(path, relation, cursor):
    """Builds the graph anew by its own rules, so a file that was changed by hand can't break them."""
    graph = Graph()

    def replay(where, kind, operation, stored=None):
        try:
            graph.apply({"type": kind, **operation}, "human", stored)
        except Refusal as refusal:
            raise Refusal(f"{where} ({kind}): {refusal}") from None

    lists = {key: records(path.get(key), f"{key} in path.yaml") for key in ("facts", "steps", "goals")}
    replay("path.yaml", "project_created", path)
    for at, goal in enumerate(lists["goals"]):
        kind = "final" if goal.get("id") == FINAL_GOAL else "sub"
        replay(f"path.yaml, goals[{at}]", "goal_added", {**goal, "kind": kind}, goal)
    for entry, name, at in in_order(lists["facts"], lists["steps"]):
        replay(f"path.yaml, {name}[{at}]", "fact_added" if name == "facts" else "step_opened", entry, entry)
    graph.facts = sorted_like(lists["facts"], graph.facts)
    graph.steps = sorted_like(lists["steps"], graph.steps)
    for at, step in enumerate(lists["steps"]):
        if step.get("state") == "dropped":
            drop = {"stepId": step.get("id"), "reason": step.get("reason") or "dropped"}
            replay(f"path.yaml, steps[{at}]", "step_dropped", drop)
    for at, goal in enumerate(lists["goals"]):
        if goal.get("satisfiedBy"):
            reason = goal.get("satisfiedReason") or "restored"
            proof = {"goalId": goal.get("id"), "satisfiedBy": goal["satisfiedBy"], "reason": reason}
            replay(f"path.yaml, goals[{at}]", "goal_satisfied", proof, goal)

    graph.has_relations = relation is not None
    entities = records((relation or {}).get("entities"), "entities in relation.yaml")
    for at, entity in enumerate(entities):
        names = (("entityId", "id"), ("entityKind", "kind"), ("entityName", "name"), ("entityProps", "props"))
        upsert = {**{key: entity.get(name) for key, name in names}, "entitySources": entity.get("sources")}
        replay(f"relation.yaml, entities[{at}]", "entity_upserted", upsert)
    for at, entity in enumerate(entities):
        for edge in records(entity.get("edges"), f"edges of relation.yaml, entities[{at}]"):
            names = (("relType", "type"), ("relTo", "to"), ("relSource", "source"), ("relProps", "props"))
            added = {"relFrom": entity.get("id"), **{key: edge.get(name) for key, name in names}}
            replay(f"relation.yaml, entities[{at}]", "relation_added", added)
    if cursor in graph.facts:
        graph.world_cursor = cursor
    return graph


if yaml:

    class Loader(getattr(yaml, "CSafeLoader", yaml.SafeLoader)):
        """Leaves times as the texts that they are."""

        yaml_implicit_resolvers = {
            first: [(tag, pattern) for tag, pattern in found if not tag.endswith(":timestamp")]
            for first, found in yaml.SafeLoader.yaml_implicit_resolvers.items()
        }

    class Dumper(getattr(yaml, "CSafeDumper", yaml.SafeDumper)):
        """Writes each value out in full, and a text of several lines as such."""

        def ignore_aliases(self, data):
            return True

    def represent_text(dumper, value):
        # Other ends of lines would become line feeds.
        is_block = "\n" in value and value.splitlines() == value.split("\n")
        return dumper.represent_scalar("tag:yaml.org,2002:str", value, style="|" if is_block else None)

    Dumper.add_representer(str, represent_text)


class Task:
    """A task folder."""

    def __init__(self, folder):
        self.folder = os.path.abspath(folder)

    def path(self, name):
        return os.path.join(self.folder, name)

    def _read(self, name, parse):
        """None when there is no such file."""
        try:
            with open(self.path(name), encoding="utf-8") as file:
                found = parse(file)
        except FileNotFoundError:
            return None
        except (ValueError, RecursionError, yaml.YAMLError) as error:
            raise Refusal(f"{name} can't be read: {' '.join(str(error).split())}") from None
        if found is not None and not isinstance(found, dict):
            raise Refusal(f"{name} can't be read: it holds no object")
        return found or {}

    def read_yaml(self, name):
        return self._read(name, lambda file: yaml.load(file, Loader))

    def failures(self):
        found = self._read("failures.json", json.load) or {}
        counts = found.get("counts") or {}
        if not isinstance(counts, dict) or not all(isinstance(count, int) for count in counts.values()):
            raise Refusal("failures.json can't be read: counts must be numbers")
        return {"counts": counts, "worldCursor": text(found.get("worldCursor"))}

    def load(self):
        path = self.read_yaml("path.yaml")
        if path is None:
            raise Refusal(f"{self.folder} is no task folder: it has no path.yaml")
        return restore(path, self.read_yaml("relation.yaml"), self.failures()["worldCursor"])

    def _write(self, name, content):
        """Whoever reads the file meanwhile finds all of the old content or all of the new one."""
        with open(self.path(name + ".tmp"), "w", encoding="utf-8") as file:
            file.write(content)
            file.flush()
            os.fsync(file.fileno())
        os.replace(self.path(name + ".tmp"), self.path(name))

    def write_json(self, name, content):
        self._write(name, json.dumps(content, ensure_ascii=False, indent=2) + "\n")

    def _write_yaml(self, name, content):
        options = {"allow_unicode": True, "sort_keys": False, "default_flow_style": False, "width": 1 << 20}
        self._write(name, yaml.dump(content, Dumper=Dumper, **options))

    def write_path(self, graph):
        self._write_yaml("path.yaml", graph.path_document())

    def write_relations(self, graph):
        self._write_yaml("relation.yaml", graph.relation_document())

    def is_in_progress(self):
        """One that can't be read is, until somebody has mended it."""
        try:
            goals = (self.read_yaml("path.yaml") or {}).get("goals") or []
            return not any(goal.get("id") == FINAL_GOAL and goal.get("satisfiedBy") for goal in goals)
        except (Refusal, AttributeError, TypeError):
            return True


def tasks_in_progress(work_dir):
    """Those below the working directory, the one that was changed last first."""
    parent = os.path.join(os.path.abspath(work_dir), "goal")
    found = []
    with contextlib.suppress(FileNotFoundError, NotADirectoryError):
        for name in os.listdir(parent):
            with contextlib.suppress(FileNotFoundError, NotADirectoryError):
                status = os.stat(os.path.join(parent, name, "path.yaml"))
                if stat.S_ISREG(status.st_mode):
                    found.append((status.st_mtime_ns, name))
    tasks = (Task(os.path.join(parent, name)) for _, name in sorted(found, reverse=True))
    return [task for task in tasks if task.is_in_progress()]


@contextlib.contextmanager
def locked(folder):
    """Others that change the folder wait meanwhile."""
    # It changes hands with the folder when its commands get another system user.
    path = os.path.join(folder, ".lock")
    handle = os.open(path, os.O_RDWR | os.O_CREAT | os.O_NOFOLLOW | os.O_CLOEXEC, 0o600)
    try:
        fcntl.flock(handle, fcntl.LOCK_EX)
        yield
    finally:
        os.close(handle)


def finite(given):
    """Python reads and writes infinite numbers, but no other JSON parser does."""
    number = float(given)
    if not math.isfinite(number):
        raise ValueError(f"{given} is no number")
    return number


def parse_json(name, given):
    try:
        found = json.loads(given, parse_float=finite, parse_constant=finite)
        # Half of a surrogate pair couldn't be stored.
        return json.loads(json.dumps(found, ensure_ascii=False).encode("utf-8", "replace"))
    except (ValueError, RecursionError) as error:
        raise Refusal(f"{name} is no valid JSON: {error}") from None


def read_operations(path):
    """The operations in a file: a list, or an object that has one as "ops"."""
    try:
        with open(path, encoding="utf-8") as file:
            found = parse_json(path, file.read())
    except UnicodeDecodeError:
        raise Refusal(f"{path} is no valid UTF-8") from None
    if isinstance(found, dict):
        found = found.get("ops")
    if not isinstance(found, list):
        raise Refusal("ops must be a JSON array")
    return records(found, "ops")


class Options(argparse.ArgumentParser):
    """What a script takes. Most of them find their task by these two."""

    def __init__(self, with_task=True):
        super().__init__(allow_abbrev=False)
        self.add_argument("--brief", action="store_true", help="show only the open steps of the graph")
        if with_task:
            self.add_argument("--dir", default="", help="the task folder")
            self.add_argument("--work-dir", default=".", help="where to look for a task in progress")

    def error(self, message):
        raise Refusal(message)


class Call:
    """One call of a script. Whatever happens, it prints one receipt."""

    def __init__(self, role):
        self.role = role
        self.task = None
        self.committed = False
        self.note = ""
        self.error = ""
        self.status = 0
        self.is_brief = False

    def fail(self, error):
        self.error = self.error or str(error)
        self.status = 1

    def find_task(self, options):
        """Returns how many others are in progress beside the one that was found."""
        if options.dir.strip():
            self.task = Task(options.dir.strip())
            return 0
        found = tasks_in_progress(options.work_dir)
        if not found:
            raise Refusal(NO_TASK)
        self.task = found[0]
        return len(found) - 1

    def receipt(self):
        graph, counts = None, {}
        if self.task:
            try:
                graph, counts = self.task.load(), self.task.failures()["counts"]
            except Refusal as refusal:
                self.fail(refusal)
        if graph and not self.error:
            if graph.is_proven():
                self.note = PROVEN
            elif self.role == "decide" and not graph.open_steps():
                self.note = NO_DIRECTION
        return {
            "dir": self.task.folder if self.task else "",
            "role": self.role,
            "committed": self.committed,
            "graph": self._shown(graph) if graph else {},
            "note": self.note,
            "error": self.error,
            "directives": [
                f"Step {step['id']} has failed or was left unfinished {counts[step['id']]} times: drop it, and if its "
                "direction still matters, open a different step in its place. Don't open the same one again."
                for step in (graph.open_steps() if graph else [])
                if has_failed_too_often(step, counts)
            ],
        }

    def _shown(self, graph):
        # All of a large graph would fill the memory of the model that reads the receipt.
        return {"steps": {step["id"]: step for step in graph.open_steps()}} if self.is_brief else graph.snapshot()


def has_failed_too_often(step, counts):
    return counts.get(step["id"], 0) >= MOST_FAILURES


def run(role, options, work):
    """Does the work of a script: work(call, options)."""
    call = Call(role)
    sys.stdout.reconfigure(encoding="utf-8", errors="replace")
    try:
        if not yaml:
            raise Refusal(
                "Python's YAML package is missing. Install the distribution's (Debian and Ubuntu: apt install "
                "python3-yaml), or make a virtual environment and install requirements.txt there."
            )
        chosen = options.parse_args()
        call.is_brief = chosen.brief
        work(call, chosen)
    except Refusal as refusal:
        call.fail(refusal)
    except OSError as error:
        call.fail(f"{error.strerror}: {error.filename}")
    print(json.dumps(call.receipt(), ensure_ascii=False, separators=(",", ":")))
    sys.exit(call.status)
