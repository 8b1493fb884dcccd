#pragma once

#include "Modules/Physics/PhysX.h"

#include <bit>

class Collider;

/// What a collider writes into the four filter words that PhysX keeps with its shape, for contacts and for queries
/// alike. They hold everything that decides about a pair of shapes:
///
///     word0   0-7 the layer; from 8 on the PxPairFlags that the collider wants for each of its pairs
///     word1   the collider's address, low half
///     word2   ShapeTraits. For queries: 16-31 the body's vehicle + 1, set by the vehicles module
///     word3   the collider's address, high half
namespace CollisionFilterWords
{
enum ShapeTraits : uint32_t
{
    kOnStaticActor = 0x1,
    kOnBody = 0x2,
    kContinuousDetection = 0x4,
    kContinuousDetectionOfBodies = 0xC,
    kContinuousDetectionMask = 0xC,
    kCollisionsDisabled = 0x10,
    kIsMeshOrHeightField = 0x20, ///< these never touch each other
};

constexpr uint32_t kLayerMask = 0xFF;
constexpr uint32_t kPairFlagsShift = 8;

inline Collider* GetCollider(const PxFilterData& words)
{
    return std::bit_cast<Collider*>(uint64_t(words.word3) << 32 | words.word1);
}
inline void SetCollider(PxFilterData& words, const Collider* collider)
{
    const uint64_t address = std::bit_cast<uint64_t>(collider);
    words.word1 = uint32_t(address);
    words.word3 = uint32_t(address >> 32);
}

inline uint32_t GetLayer(const PxFilterData& words)
{
    return words.word0 & kLayerMask;
}
inline void SetLayer(PxFilterData& words, uint32_t layer)
{
    words.word0 = (words.word0 & ~kLayerMask) | layer;
}
inline uint32_t GetPairFlags(const PxFilterData& words)
{
    return words.word0 >> kPairFlagsShift;
}
inline void SetPairFlags(PxFilterData& words, uint32_t pairFlags)
{
    words.word0 = GetLayer(words) | pairFlags << kPairFlagsShift;
}
/// Sets the traits that the mask selects. All others stay.
inline void SetTraits(PxFilterData& words, uint32_t mask, uint32_t traits)
{
    words.word2 = (words.word2 & ~mask) | traits;
}
} // namespace CollisionFilterWords

/// Has PhysX decide again about all pairs of the shape. Call it when something has changed that the decision depends
/// on. Null does nothing.
inline void RefilterShape(PxShape* shape)
{
    if (shape)
        shape->setSimulationFilterData(shape->getSimulationFilterData());
}
