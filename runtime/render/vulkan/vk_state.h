// What the parts of the Vulkan renderer share: the device, the images of VRAM, and the commands
// that are being recorded. Private to render/vulkan; emulation thread only.
//
// Work is recorded as the game asks for it and handed to the card with each picture, or earlier
// when somebody needs the result. Two such portions are under way at most; each keeps the memory
// that its commands read until the card has finished with it.
#pragma once

#define VK_NO_PROTOTYPES
#include <vulkan/vulkan.h>

#include <cstddef>
#include <cstdint>

#include "gpu/pixel_rect.h"
#include "render/hw_device.h"

// ---- Vulkan's entry points, all fetched by name through SDL's loader; nothing is linked ----

#define VK_GLOBAL_FUNCTIONS(X) X(CreateInstance)

#define VK_INSTANCE_FUNCTIONS(X)               \
    X(CreateDevice)                            \
    X(DestroyInstance)                         \
    X(DestroySurfaceKHR)                       \
    X(EnumeratePhysicalDevices)                \
    X(GetDeviceProcAddr)                       \
    X(GetPhysicalDeviceFeatures)               \
    X(GetPhysicalDeviceFormatProperties)       \
    X(GetPhysicalDeviceMemoryProperties)       \
    X(GetPhysicalDeviceProperties)             \
    X(GetPhysicalDeviceQueueFamilyProperties)  \
    X(GetPhysicalDeviceSurfaceCapabilitiesKHR) \
    X(GetPhysicalDeviceSurfaceFormatsKHR)      \
    X(GetPhysicalDeviceSurfacePresentModesKHR) \
    X(GetPhysicalDeviceSurfaceSupportKHR)

#define VK_DEVICE_FUNCTIONS(X)     \
    X(AcquireNextImageKHR)         \
    X(AllocateCommandBuffers)      \
    X(AllocateDescriptorSets)      \
    X(AllocateMemory)              \
    X(BeginCommandBuffer)          \
    X(BindBufferMemory)            \
    X(BindImageMemory)             \
    X(CmdBeginRenderPass)          \
    X(CmdBindDescriptorSets)       \
    X(CmdBindPipeline)             \
    X(CmdBindVertexBuffers)        \
    X(CmdClearAttachments)         \
    X(CmdClearColorImage)          \
    X(CmdClearDepthStencilImage)   \
    X(CmdCopyBufferToImage)        \
    X(CmdCopyImage)                \
    X(CmdCopyImageToBuffer)        \
    X(CmdDraw)                     \
    X(CmdEndRenderPass)            \
    X(CmdPipelineBarrier)          \
    X(CmdPushConstants)            \
    X(CmdSetScissor)               \
    X(CmdSetViewport)              \
    X(CreateBuffer)                \
    X(CreateCommandPool)           \
    X(CreateDescriptorPool)        \
    X(CreateDescriptorSetLayout)   \
    X(CreateFence)                 \
    X(CreateFramebuffer)           \
    X(CreateGraphicsPipelines)     \
    X(CreateImage)                 \
    X(CreateImageView)             \
    X(CreatePipelineLayout)        \
    X(CreateRenderPass)            \
    X(CreateSampler)               \
    X(CreateSemaphore)             \
    X(CreateShaderModule)          \
    X(CreateSwapchainKHR)          \
    X(DestroyBuffer)               \
    X(DestroyCommandPool)          \
    X(DestroyDescriptorPool)       \
    X(DestroyDescriptorSetLayout)  \
    X(DestroyDevice)               \
    X(DestroyFence)                \
    X(DestroyFramebuffer)          \
    X(DestroyImage)                \
    X(DestroyImageView)            \
    X(DestroyPipeline)             \
    X(DestroyPipelineLayout)       \
    X(DestroyRenderPass)           \
    X(DestroySampler)              \
    X(DestroySemaphore)            \
    X(DestroyShaderModule)         \
    X(DestroySwapchainKHR)         \
    X(DeviceWaitIdle)              \
    X(EndCommandBuffer)            \
    X(FreeDescriptorSets)          \
    X(FreeMemory)                  \
    X(GetBufferMemoryRequirements) \
    X(GetDeviceQueue)              \
    X(GetImageMemoryRequirements)  \
    X(GetSwapchainImagesKHR)       \
    X(MapMemory)                   \
    X(QueuePresentKHR)             \
    X(QueueSubmit)                 \
    X(ResetCommandBuffer)          \
    X(ResetFences)                 \
    X(UpdateDescriptorSets)        \
    X(WaitForFences)

struct VulkanFunctions {
#define VK_DECLARE(name) PFN_vk##name name;
    VK_GLOBAL_FUNCTIONS(VK_DECLARE)
    VK_INSTANCE_FUNCTIONS(VK_DECLARE)
    VK_DEVICE_FUNCTIONS(VK_DECLARE)
#undef VK_DECLARE
};

extern VulkanFunctions vk;

// ---- The device ----

struct SDL_Window;

// What an image is used for. Reading may go on with further reading; everything else waits.
enum VulkanUse : uint8_t {
    USE_NOTHING,
    USE_COLORS,   // drawn into
    USE_STENCIL,  //
    USE_SAMPLED,  // read by programs
    USE_COPY_FROM,
    USE_COPY_TO,
    USE_WINDOW,  // shown
};

struct VulkanImage {
    VkImage image = nullptr;
    VkDeviceMemory memory = nullptr;
    VkImageView view = nullptr;
    VkDescriptorSet exact = nullptr, smooth = nullptr;  // for programs that read it
    int width = 0, height = 0;
    VulkanUse use = USE_NOTHING;
};

// A render pass over the whole of one surface.
struct VulkanTarget {
    VkRenderPass pass = nullptr;
    VkFramebuffer framebuffer = nullptr;
    int width = 0, height = 0;
};

// What triangles are drawn into: colours, a stencil, and passes over both or the stencil alone.
struct VulkanSurface {
    VulkanImage colors, stencil;
    VulkanTarget draw, mask;
    bool mask_is_old = true;  // of a wide surface; render/hw_vram.h looks after the picture's
};

// What happened since the last present, under the names that vk_perf_json() has.
struct VulkanWorkCounts {
    uint32_t wait_us, acquire_us, present_us, alloc, alloc_kb, oneshot, submit, sync, pack, blit,
        upload, copy, geo, tex, wide, wclr;
};

constexpr int MOST_WIDE_SURFACES = 4;

struct VulkanState {
    SDL_Window* window = nullptr;
    VkInstance instance = nullptr;
    VkSurfaceKHR surface = nullptr;
    VkPhysicalDevice physical_device = nullptr;
    VkPhysicalDeviceMemoryProperties memory = {};
    VkDevice device = nullptr;
    VkQueue queue = nullptr;
    uint32_t queue_family = 0;
    bool lost = false;  // the driver gave the device up

    int scale = 1;
    // Of render/hw_device.h: the picture, then the wide surfaces.
    VulkanSurface drawn[1 + MOST_WIDE_SURFACES];
    // VRAM's words, and the source of copies inside of the picture, which grows with them.
    VulkanImage words, scratch;
    VkFormat stencil_format = VK_FORMAT_D24_UNORM_S8_UINT;
    VulkanTarget pack;  // into the words

    VkSampler nearest = nullptr, linear = nullptr;
    VkDescriptorSetLayout set_layout = nullptr;  // one image
    VkDescriptorPool sets = nullptr;
    VkPipelineLayout layout = nullptr;  // such an image, one more where wanted, and constants

    VulkanWorkCounts counts = {};
};

extern VulkanState vk_state;

inline VulkanSurface& vk_picture() {
    return vk_state.drawn[HwTarget::HW_PICTURE];
}

void vk_say(const char* text);  // one line on standard output

// ---- Commands -------------------------------------------------------------------------------

bool vk_start_commands();  // false: refused
void vk_end_commands();    // not while the card works

// The commands being recorded, outside of any render pass.
VkCommandBuffer vk_commands();

// ... inside of one over this target, whose images are in use for it.
VkCommandBuffer vk_commands_in(const VulkanTarget& target);

// Before commands that use the image so: they wait for what was done to it before.
void vk_use(VulkanImage& image, VulkanUse use);

// Hands over what was recorded. `acquired` and `drawn` belong to a picture for the window: the work
// waits for the first and raises the second.
void vk_submit(VkSemaphore acquired = nullptr, VkSemaphore drawn = nullptr);
void vk_finish();  // ... and waits until the card has done everything

// Memory for the next commands to read; the card gives it back. This may hand over what was
// recorded, so ask for commands afterwards. `memory` is null when there is none.
struct VulkanStream {
    VkBuffer buffer;
    VkDeviceSize offset;
    uint8_t* memory;
};
VulkanStream vk_stream(size_t bytes);

// A buffer that both the CPU and the card reach.
struct VulkanBuffer {
    VkBuffer buffer = nullptr;
    VkDeviceMemory memory = nullptr;
    uint8_t* mapped = nullptr;
    size_t size = 0;
};
bool vk_make_buffer(VulkanBuffer& buffer, size_t size);
void vk_delete_buffer(VulkanBuffer& buffer);

// ---- Images ---------------------------------------------------------------------------------

bool vk_make_image(VulkanImage& image, VkFormat format, int width, int height,
                   VkImageUsageFlags usage);
void vk_delete_image(VulkanImage& image);  // after vk_finish()

// Of a window's image, too; null after a message.
VkImageView vk_make_view(VkImage image, VkFormat format,
                         VkImageAspectFlags parts = VK_IMAGE_ASPECT_COLOR_BIT);

// A pass over colours, a stencil, or both; the other format is undefined. It keeps what they hold.
// One `for_window` begins without that and ends ready to be shown. Null after a message.
VkRenderPass vk_make_pass(VkFormat colors, VkFormat stencil, bool for_window = false);

// Over images that the target's pass fits. False after a message.
bool vk_make_framebuffer(VulkanTarget& target, const VkImageView* views, uint32_t count);

// Pixels from memory, whose rows lie so many bytes apart, into a part of the image. False: there is
// no memory for them.
bool vk_load_pixels(VulkanImage& image, const PixelRect& part, const void* pixels, size_t stride,
                    size_t pixel_bytes);

// A part of the picture, pixel by pixel.
void vk_copy_picture(const PixelRect& from, VulkanImage& to, int x, int y);

// ---- Drawing --------------------------------------------------------------------------------

// A program as the driver takes it.
struct VulkanProgram {
    const uint32_t* code;
    size_t bytes;
};
extern const VulkanProgram COPY_FRAG, DRAW_FRAG, DRAW_VERT, MASK_FRAG, PACK_FRAG, PRESENT_FRAG,
    PRESENT_VERT, UNPACK_FRAG, WHOLE_VERT;

// How the mask bits in the stencil take part.
enum VulkanStencilRule {
    STENCIL_OFF,
    STENCIL_SPARE,         // marked pixels stay as they are
    STENCIL_SPARE_INVERT,  // ... and the others get their mark
    STENCIL_MARK           // every pixel gets it
};

struct VulkanPipelineOptions {
    VulkanProgram vertex, fragment;
    VkRenderPass pass;
    bool vertices =
        false;           // reads those of render/hw_device.h; otherwise the program makes its own
    bool colors = true;  // the pass has an image for them
    int variant = 0;     // of the fragment program: its constant 0
    bool blended = false;
    VkBlendFactor source = VK_BLEND_FACTOR_ONE, target = VK_BLEND_FACTOR_ZERO;
    VkBlendOp operation = VK_BLEND_OP_ADD;
    VulkanStencilRule stencil = STENCIL_OFF;
};
VkPipeline vk_make_pipeline(const VulkanPipelineOptions& options);  // null after a message

constexpr uint32_t VK_CONSTANT_BYTES = 48;

// Runs a program over a part of the target, in the target's own pixels. `viewport` is what the
// program sees as a whole.
void vk_draw_area(VkCommandBuffer commands, VkPipeline pipeline, VkDescriptorSet source,
                  const void* constants, uint32_t constant_bytes, const PixelRect& viewport,
                  const PixelRect& area);

// For programs that read a second image: it stays until another one comes.
void vk_use_second_image(VkCommandBuffer commands, VkDescriptorSet source);

// The scissor for an area of a surface.
VkRect2D vk_clip(const PixelRect& area, int width, int height);

// For VRAM pixels in the picture.
inline PixelRect vk_in_picture(const PixelRect& area) {
    const int s = vk_state.scale;
    return {area.x0 * s, area.y0 * s, (area.x1 + 1) * s - 1, (area.y1 + 1) * s - 1};
}
