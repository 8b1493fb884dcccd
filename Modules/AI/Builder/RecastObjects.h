/*
 * Each alias is a unique_ptr that gives its object back through the matching Recast function, so
 * moving the pointer moves the ownership.
 */
#pragma once

#include <Recast.h>
#include <memory>

// Owners for the objects that Recast makes.

template <class T, void (*kFree)(T*)>
struct RecastDeleter
{
    // A unique_ptr calls this only when it holds an object.
    void operator()(T* object) const { kFree(object); }
};
template <class T, void (*kFree)(T*)>
using RecastPtr = std::unique_ptr<T, RecastDeleter<T, kFree>>;

using Heightfield = RecastPtr<rcHeightfield, &rcFreeHeightField>;
using CompactHeightfield = RecastPtr<rcCompactHeightfield, &rcFreeCompactHeightfield>;
using ContourSet = RecastPtr<rcContourSet, &rcFreeContourSet>;
using PolyMesh = RecastPtr<rcPolyMesh, &rcFreePolyMesh>;
using PolyMeshDetail = RecastPtr<rcPolyMeshDetail, &rcFreePolyMeshDetail>;
