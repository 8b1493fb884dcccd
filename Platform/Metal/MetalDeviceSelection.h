#pragma once

#include "Host/Gpu/Device.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// The GPU layer, as this folder calls it.
namespace Gpu = Host::Gpu;

// Which graphics card the engine draws with. The first call that needs it chooses, and writes to the log what there was
// to choose from; it stays until the graphics device goes. The first calls come from the main thread.

/// Null on machines without any.
Gpu::Device* GetMetalDevice();
/// All work of the engine goes through it. There must be a device.
Gpu::CommandQueue* GetGlobalCommandQueue();
/// With the graphics device: the next one chooses anew.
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
