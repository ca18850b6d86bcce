"""Tells how a task stands, and changes nothing."""

import sys

sys.dont_write_bytecode = True
import graph


def status(call, options):
    others = call.find_task(options)
    if not options.dir.strip():
        call.note = f'Found the task "{call.task.load().title}", which is in progress.'
        if others:
            call.note += f" {others} more in progress here: pass --dir to continue another one."


graph.run("status", graph.Options(), status)
