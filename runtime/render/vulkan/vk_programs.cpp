// What the build made of render/shaders.
#include "render/vulkan/vk_state.h"

#include "shaders/copy.frag.h"
#include "shaders/draw.frag.h"
#include "shaders/draw.vert.h"
#include "shaders/mask.frag.h"
#include "shaders/pack.frag.h"
#include "shaders/present.frag.h"
#include "shaders/present.vert.h"
#include "shaders/unpack.frag.h"
#include "shaders/whole.vert.h"

const VulkanProgram COPY_FRAG = {copy_frag, sizeof copy_frag};
const VulkanProgram DRAW_FRAG = {draw_frag, sizeof draw_frag};
const VulkanProgram DRAW_VERT = {draw_vert, sizeof draw_vert};
const VulkanProgram MASK_FRAG = {mask_frag, sizeof mask_frag};
const VulkanProgram PACK_FRAG = {pack_frag, sizeof pack_frag};
const VulkanProgram PRESENT_FRAG = {present_frag, sizeof present_frag};
const VulkanProgram PRESENT_VERT = {present_vert, sizeof present_vert};
const VulkanProgram UNPACK_FRAG = {unpack_frag, sizeof unpack_frag};
const VulkanProgram WHOLE_VERT = {whole_vert, sizeof whole_vert};
