#include "cdrom/disc_image.h"

namespace PS1 {

struct ISOReader::State {
    std::string none;
};

ISOReader::ISOReader() : state_(std::make_unique<State>()) {}
ISOReader::~ISOReader() = default;
bool ISOReader::Open(const std::filesystem::path&) {
    return false;
}
void ISOReader::Close() {}
bool ISOReader::IsOpen() const {
    return false;
}
const std::string& ISOReader::OpenError() const {
    return state_->none;
}
bool ISOReader::ReadSector(uint32_t, uint8_t*) {
    return false;
}
bool ISOReader::ReadRawSector(uint32_t, uint8_t*) {
    return false;
}
bool ISOReader::ReadSubChannelQ(uint32_t, uint8_t*, bool*) const {
    return false;
}
uint32_t ISOReader::GetSectorCount() const {
    return 0;
}
uint32_t ISOReader::TrackCount() const {
    return 0;
}
uint32_t ISOReader::TrackStartLBA(uint32_t) const {
    return 0;
}
uint32_t ISOReader::TrackPregapLBA(uint32_t) const {
    return 0;
}
bool ISOReader::TrackIsAudio(uint32_t) const {
    return false;
}
const std::string& ISOReader::GetVolumeID() const {
    return state_->none;
}
const std::string& ISOReader::GetBinPath() const {
    return state_->none;
}
std::vector<ISOFileEntry> ISOReader::ListFiles(const std::string&) {
    return {};
}
bool ISOReader::FindFile(const std::string&, ISOFileEntry*) {
    return false;
}
uint32_t ISOReader::GetFileSize(const std::string&) {
    return 0;
}
uint32_t ISOReader::ReadFile(const std::string&, void*, uint32_t) {
    return 0;
}
bool ISOReader::FirstFileIsRaw(const std::filesystem::path&, bool*) {
    return false;
}

}  // namespace PS1
