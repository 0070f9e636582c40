// Stands in for generated code in tests and in the guest runner: no BIOS, no game.
