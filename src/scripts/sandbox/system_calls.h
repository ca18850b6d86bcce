#pragma once

namespace scripts {

// Forbids this process and its descendants for good to change other processes of its system user: their resource
// limits, priorities and processors. Signals and tracing are left to the Ruleset. Makes only system calls; on false,
// errno tells why.
bool LeaveOtherProcessesAlone();

}  // namespace scripts
