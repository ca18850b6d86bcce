# Writes `file`, which says from which commit of `sources` the program is built. An unchanged one isn't touched, so nothing
# is linked anew for it.
cmake_minimum_required(VERSION 3.25)
execute_process(
  COMMAND git --no-optional-locks -C ${sources} describe --always --abbrev=12 --exclude=* --dirty
  OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET RESULT_VARIABLE failure)
if(failure)
  set(commit unknown)
endif()
file(CONFIGURE OUTPUT ${file} CONTENT "#include \"versions/version.h\"\n\nstd::string versions::Commit() { return \"@commit@\"; }\n" @ONLY)
