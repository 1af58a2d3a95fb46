# The layer imports the core, which loads the layer: delay loading closes the circle. The import library is made from
# what the core really exports.
set_target_properties(layer PROPERTIES PREFIX "" OUTPUT_NAME orx_avx512.2)
set_target_properties(core PROPERTIES PREFIX "" OUTPUT_NAME orx_core.2)
set(core_names ${CMAKE_BINARY_DIR}/core.def)
set(delayed_core ${CMAKE_BINARY_DIR}/libcore_delayed.a)
target_link_options(core PRIVATE -Wl,--output-def,${core_names})
add_custom_command(OUTPUT ${delayed_core}
    COMMAND ${CMAKE_DLLTOOL} -d ${core_names} -D orx_core.2.dll --output-delaylib ${delayed_core}
    DEPENDS core)
add_custom_target(delayed_core DEPENDS ${delayed_core})
add_dependencies(layer delayed_core)
target_sources(layer PRIVATE frame/forwarders.def)
target_link_libraries(layer PRIVATE ${delayed_core} delayimp)

# The C++ runtime is linked in; callers align the stack to 4 bytes only.
target_compile_options(flags INTERFACE -mstackrealign)
target_link_options(flags INTERFACE -static)

# A host in another folder.
add_executable(delay_load_test tests/windows/delay_load_test.cpp)
set_target_properties(delay_load_test PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/elsewhere)
target_link_libraries(delay_load_test PRIVATE internals GTest::gtest_main)
add_dependencies(delay_load_test layer)
add_test(NAME delay_load_test COMMAND delay_load_test)
