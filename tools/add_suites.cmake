# Read by ctest: creates one test for each suite in unit_tests. With one process per test, most of
# the time would be spent on starting them, above all with the sanitizers.
set(program "@CMAKE_BINARY_DIR@/unit_tests")
execute_process(COMMAND ${program} --gtest_list_tests OUTPUT_VARIABLE listing RESULT_VARIABLE status)
string(REGEX MATCHALL "\n[A-Za-z0-9_/]+\\." suites "\n${listing}")
if(NOT status EQUAL 0 OR NOT suites)
  message(FATAL_ERROR "${program} doesn't list its tests")
endif()
foreach(suite ${suites})
  string(REGEX REPLACE "[\n.]" "" suite "${suite}")
  add_test(${suite} ${program} --gtest_filter=${suite}.*)
  set_tests_properties(${suite} PROPERTIES ENVIRONMENT "TEST_TMPDIR=@CMAKE_BINARY_DIR@/")
endforeach()
