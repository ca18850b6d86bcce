# Builds the files of a folder into a library. The library then has, in `header`-less form,
#     std::span<const base::EmbeddedFile> <function>();
# declared where it is used. Paths are relative to the folder.
function(embed_folder library function folder)
  file(GLOB_RECURSE files CONFIGURE_DEPENDS RELATIVE ${folder} ${folder}/*)
  list(SORT files)
  set(assembler "  .section .rodata\n")
  set(rows "")
  set(externs "")
  set(depends "")
  set(number 0)
  foreach(file IN LISTS files)
    set(name "${function}_${number}")
    string(APPEND assembler "  .global ${name}_begin\n  .global ${name}_end\n  .balign 16\n${name}_begin:\n"
                            "  .incbin \"${folder}/${file}\"\n${name}_end:\n  .byte 0\n")
    string(APPEND externs "extern \"C\" const char ${name}_begin[];\nextern \"C\" const char ${name}_end[];\n")
    string(APPEND rows "    {\"${file}\", {${name}_begin, static_cast<std::size_t>(${name}_end - ${name}_begin)}},\n")
    list(APPEND depends "${folder}/${file}")
    math(EXPR number "${number} + 1")
  endforeach()
  string(APPEND assembler "  .section .note.GNU-stack,\"\",%progbits\n")
  if(rows STREQUAL "")
    set(body "    return {};")
  else()
    set(body "    static const base::EmbeddedFile files[] = {\n${rows}    };\n    return files;")
  endif()
  file(CONFIGURE OUTPUT embedded/${function}.S CONTENT "${assembler}" @ONLY)
  file(CONFIGURE OUTPUT embedded/${function}.cpp CONTENT
    "#include \"base/embedded.h\"\n${externs}std::span<const base::EmbeddedFile> ${function}() {\n${body}\n}\n" @ONLY)
  set_source_files_properties(${CMAKE_CURRENT_BINARY_DIR}/embedded/${function}.S PROPERTIES OBJECT_DEPENDS "${depends}")
  target_sources(${library} PRIVATE ${CMAKE_CURRENT_BINARY_DIR}/embedded/${function}.S
                                    ${CMAKE_CURRENT_BINARY_DIR}/embedded/${function}.cpp)
endfunction()

embed_folder(config LocaleFiles ${CMAKE_SOURCE_DIR}/src/config/locales)
if(TARGET api)
  embed_folder(api EditorFiles ${CMAKE_SOURCE_DIR}/web/dist)
endif()
