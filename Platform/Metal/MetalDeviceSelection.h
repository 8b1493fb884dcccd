#pragma once

#include "Host/Gpu/Device.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// The GPU layer, as this folder calls it.
namespace Gpu = Host::Gpu;

// These choose the graphics card that the engine draws with. The first call that needs one chooses, and writes to the
// log what there was to choose from; the choice stays until the graphics device goes. The first calls come from the
// main thread.

/// Returns null on machines without a graphics card.
Gpu::Device* GetMetalDevice();
/// All GPU work of the engine goes through this queue. There must be a device.
Gpu::CommandQueue* GetGlobalCommandQueue();
/// Call it when the graphics device goes: the next one chooses again.
void ReleaseMetalDevice();

/// Whether this machine, and this release of the system, can draw with Metal.
bool IsMetalSupported();

/// External cards first, then the powerful ones, and those that save power last.
dynamic_array<Gpu::Ref<Gpu::Device>> CopySortedMetalDevices();
/// For people: "AMD Radeon Pro 580 (high power, removable)".
core::string DescribeMetalDevice(const Gpu::Device* device);

/// Whether frames are drawn into textures, which go to the screen whenever it shows a new picture. Otherwise they are
/// drawn into the window's own. "QUARN_DISPLAYLINK_BLIT" decides.
extern bool s_DisplayLinkBlit;
