__attribute__((section(".text.first"))) int overlay(int value) {
    return value + value;
}
