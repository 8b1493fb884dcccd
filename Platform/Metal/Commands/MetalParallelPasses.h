#pragma once

/// What the main device keeps for render passes that several threads draw: idle worker devices, and who waits for whom.
// Provisional: one thread draws all.
class MetalParallelPasses
{
};
