"""Everything that the game shows and plays, made from formulas. Nothing here needs more than Python
itself."""
