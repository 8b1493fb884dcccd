#include "Modules/ParticleSystem/Shape/ShapeModule.h"

// Provisional: particles start where the emitter is.

void ShapeModule::AcquireSource(const ParticleSystemRuntimeState&) {}
void ShapeModule::ReleaseSource() {}
void ShapeModule::AdvanceMultiModePhases(const ParticleSystemMainSettings&, const ParticleSystemRuntimeState&, float) {}
void ShapeModule::Emit(const ParticleSystemRuntimeState&, ParticleBuffer&, const Matrix4x4f&, size_t, uint64_t, bool) {}
