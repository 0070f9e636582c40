# Runs the commands FIRST and SECOND and fails unless both succeed and print the same. The "tty: " before each
# line of a guest program doesn't count.
foreach(run FIRST SECOND)
    separate_arguments(command UNIX_COMMAND "${${run}}")
    execute_process(COMMAND ${command} RESULT_VARIABLE status OUTPUT_VARIABLE ${run}_output
        ERROR_VARIABLE ${run}_output TIMEOUT 60)
    if(NOT status EQUAL 0)
        message(FATAL_ERROR "${${run}}: ${status}\n${${run}_output}")
    endif()
    string(REPLACE "tty: " "" ${run}_output "${${run}_output}")
endforeach()
if(NOT FIRST_output STREQUAL SECOND_output)
    message(FATAL_ERROR "${FIRST}:\n${FIRST_output}\n${SECOND}:\n${SECOND_output}")
endif()
