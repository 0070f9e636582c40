#include "codegen/background_compile.h"

#include <cstdio>

namespace {

int no() {
    return 0;
}

void nothing() {}

}  // namespace

const CodeProvider* code_provider_active() {
    static const CodeProvider none = {"none", no, no, no, nothing};
    return &none;
}

int autocompile_busy() {
    return 0;
}

void autocompile_shutdown() {}

const char* autocompile_degraded_reason() {
    return nullptr;
}

int autocompile_status_json(char* text, int size) {
    return std::snprintf(text, size_t(size), "{\"configured\":0}");
}
