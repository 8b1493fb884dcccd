#pragma once

#include "Modules/Physics/PhysX.h"

// These decide which colliders touch. Jobs ask while a step or a batch of queries runs: nothing that counts here
// changes meanwhile.

/// The settings of a collider and its body about layers, together. They are plain data, for there are many pairs.
struct LayerOverrides
{
    uint32_t includeLayers = 0; ///< touched whatever the layer matrix says
    uint32_t excludeLayers = 0; ///< never touched
    int32_t priority = 0;       ///< whose word counts when both sides have one
    bool isEnabled = false;
};

/// Whether one of the two colliders was told to ignore the other. Returns false when either side names no collider.
bool IgnoresColliderPair(const PxFilterData& words0, const PxFilterData& words1);

/// Whether layers keep the colliders apart, or one of them is disabled. Both sides name colliders.
bool IgnoresLayerPair(uint32_t layer0, uint32_t layer1, const PxFilterData& words0, const PxFilterData& words1);

/// Makes PhysX decide again about everything that moves in one of these layers.
void RefilterLayers(const PxScene& scene, int32_t layer1, int32_t layer2);

/// Decides about each new pair of shapes in a scene.
PxFilterFlags PhysicsFilterShader(PxFilterObjectAttributes attributes0, PxFilterData words0,
                                  PxFilterObjectAttributes attributes1, PxFilterData words1, PxPairFlags& pairFlags,
                                  const void* constants, uint32_t constantsSize);
