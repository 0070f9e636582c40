"""The one way in which programs are built on this machine. ./play, ./check, the launcher's set-up and the
training all come here through tessarune_cli.py.

    games.py      which game a disc holds, and where its code and its program lie
    job.py        one run at a time, and what it starts ends with it
    programs.py   what is made: the BIOS, the demonstration game, translated code, programs
    problems.py   what went wrong, in a player's words
    commands.py   the commands
"""
