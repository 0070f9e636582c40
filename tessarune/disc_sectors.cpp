// Reads discs for the recompiler as the program itself does: disc_sectors IMAGE. Each line of input
// names a sector, whose 2048 bytes of data are the answer. What cannot be read ends it with the
// reason on standard error.
#include <cstdio>

#include "cdrom/disc_image.h"
#include "cdrom/disc_path.h"

int main(int argc, char** argv) {
    PS1::ISOReader disc;
    if (argc != 2 || !disc.Open(TessaruneV4::resolve_disc_path(argv[1]).mount)) {
        std::fprintf(stderr, "%s\n", argc == 2 ? disc.OpenError().c_str() : "which image?");
        return 1;
    }
    uint8_t sector[PS1::SECTOR_BYTES];
    for (unsigned lba; std::scanf("%u", &lba) == 1;) {
        if (!disc.ReadSector(lba, sector)) {
            std::fprintf(stderr, "%s is damaged or was cut short: sector %u cannot be read\n",
                         argv[1], lba);
            return 1;
        }
        std::fwrite(sector, 1, sizeof sector, stdout);
        std::fflush(stdout);
    }
    return 0;
}
