# One folder below src/ is one library; its tests are one program.

option(LUMASTRA_SANITIZE "Build with the address and undefined-behaviour sanitizers" OFF)
option(LUMASTRA_FUZZ "Build the fuzzers of tests/fuzz" OFF)

add_library(lumastra_options INTERFACE)
target_compile_options(lumastra_options INTERFACE -Wall -Wextra -Wshadow -Wnon-virtual-dtor -Werror
                       -Wno-missing-field-initializers
                       -ffile-prefix-map=${CMAKE_SOURCE_DIR}=.) # the program names no path of this machine
if(LUMASTRA_SANITIZE)
    target_compile_options(lumastra_options INTERFACE -fsanitize=address,undefined -fno-omit-frame-pointer)
    target_link_options(lumastra_options INTERFACE -fsanitize=address,undefined)
endif()
if(LUMASTRA_FUZZ)
    # Optimised and instrumented at once, GCC takes its own library's variables for uninitialised.
    target_compile_options(lumastra_options INTERFACE -fsanitize-coverage=trace-pc,trace-cmp
                           -Wno-maybe-uninitialized)
endif()

# lumastra_folder(subtitles CALLS base media LINKS Fontconfig::Fontconfig)
# makes the library of the folder it stands in. CALLS names exactly the folders it may include from.
function(lumastra_folder name)
    cmake_parse_arguments(FOLDER "" "" "CALLS;LINKS" ${ARGN})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp)
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
    target_link_libraries(${name} PUBLIC ${FOLDER_CALLS} ${FOLDER_LINKS} PRIVATE lumastra_options)
endfunction()

# lumastra_tests(subtitles LINKS test_support) builds this folder's *_test.cpp into one program.
function(lumastra_tests name)
    cmake_parse_arguments(TESTS "" "TIMEOUT" "LINKS" ${ARGN})
    if(NOT TESTS_TIMEOUT)
        set(TESTS_TIMEOUT 300)
    endif()
    file(GLOB sources CONFIGURE_DEPENDS *_test.cpp)
    add_executable(${name}_tests ${sources} ${CMAKE_SOURCE_DIR}/tests/main.cpp)
    target_include_directories(${name}_tests PRIVATE ${CMAKE_SOURCE_DIR}/tests)
    target_link_libraries(${name}_tests PRIVATE ${name} ${TESTS_LINKS} lumastra_options)
    # Most of a test's time goes into building it.
    target_compile_options(${name}_tests PRIVATE -O0)
    add_test(NAME ${name} COMMAND ${name}_tests)
    set_tests_properties(${name} PROPERTIES TIMEOUT ${TESTS_TIMEOUT})
endfunction()
