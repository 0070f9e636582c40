// Waits for a function of the program that puts another overlay in this one's place meanwhile.
int square_elsewhere(int value);

__attribute__((section(".text.first"))) int overlay(int value) {
    return square_elsewhere(value) + 1;
}
