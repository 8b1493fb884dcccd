/*
 * Answers the engine's occlusion questions by passing them to the host's kit and turning its
 * answers into the engine's index lists and state bits. Loaded data owns the kit's scene, and
 * everything else is asked of that scene. For a camera, each job queries one part of the view into
 * its own visibility, MergeVisibility then folds the parts into the first, and the filters read
 * the result. Shadows take a separate path: a culler is created, prepared with the view and the
 * light, and then asked about ranges of casters. The interface can be reached from the module's
 * start to its cleanup.
 */
#include "Host/OcclusionKit.h"
#include "Runtime/Camera/Culling/OcclusionCullingInterface.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#include <algorithm>

class OcclusionData
{
public:
    std::unique_ptr<Host::OcclusionScene> scene;
};

class PortalStateBuffer
{
public:
    // Portal p is bit p % 32 of word p / 32, so portal 39 is bit 7 of word 1.
    dynamic_array<uint32_t> openPortals{kMemCulling}; // a bit for each
};

class OcclusionShadowCuller
{
public:
    std::unique_ptr<Host::OcclusionShadows> shadows; // null: nothing is known to be hidden
};

namespace
{
// Refers to the data without owning it, so the data must not be unloaded while a visibility made
// from it is in use.
struct Visibility final : OcclusionVisibility
{
    explicit Visibility(const OcclusionData& inData) : data(inData) {}

    const OcclusionData& data;
    std::unique_ptr<Host::OcclusionResult> result; // after the query
};

/// The view as the kit wants it.
struct KitView : Host::OcclusionView
{
    // Position and matrix are copied, but planes and portal bits are only pointed to. The
    // parameters and their portal states must therefore outlive the view.
    explicit KitView(const SceneCullingParameters& parameters)
    {
        std::copy_n(parameters.position.GetPtr(), 3, position);
        std::copy_n(parameters.cullingMatrix.GetPtr(), 16, worldToClip);
        // Relies on a Plane being four floats in a row, with nothing between one plane and the
        // next. A change to its layout would break this without an error.
        planes = reinterpret_cast<const float(*)[4]>(parameters.cullingPlanes);
        planeCount = parameters.cullingPlaneCount;
        openPortals = parameters.portalStates ? parameters.portalStates->openPortals.data() : nullptr;
    }
};

Host::OcclusionBox ToKit(const AABB& box)
{
    const Vector3f min = box.GetMin(), max = box.GetMax();
    return {{min.x, min.y, min.z}, {max.x, max.y, max.z}};
}
// Takes the box around the sphere: centre (0, 0, 3) and radius 2 give z from 1 to 5. The box is
// larger than the sphere, so a sphere may count as visible when only a corner of its box is.
Host::OcclusionBox ToKit(const Sphere& sphere)
{
    return ToKit(AABB(sphere.center, Vector3f::kOne * sphere.radius));
}

// Takes only a visibility that CreateVisibility made and whose query succeeded. After a failed
// query the result is null, and there is nothing to refer to.
const Host::OcclusionResult& GetResult(const OcclusionVisibility& visibility)
{
    return *static_cast<const Visibility&>(visibility).result;
}

/// Lets the kit answer what the engine asks.
class OcclusionCulling final : public OcclusionCullingInterface
{
public:
    // --- Data ---

    OcclusionData* LoadOcclusionData(std::span<const std::byte> bytes) override
    {
        if (bytes.empty())
            return nullptr;
        bool isOutdated = false;
        std::unique_ptr<Host::OcclusionScene> scene = Host::OcclusionKit::Get().Load(bytes, isOutdated);
        if (isOutdated)
            LogWarning("Loading deprecated Occlusion Culling is not supported. Please rebake the occlusion culling "
                       "data.");
        // The kit may return a scene and still call the data outdated. Such a scene is dropped
        // here, and the caller gets null as for any other failure.
        if (!scene || isOutdated)
            return nullptr;
        // The caller owns the data and gives it back through UnloadOcclusionData, which frees it
        // with the same label.
        auto* data = NewWithLabel<OcclusionData>(kMemCulling);
        data->scene = std::move(scene);
        return data;
    }
    void UnloadOcclusionData(OcclusionData* data) override { DeleteWithLabel(data, kMemCulling); }
    std::span<const std::byte> GetOcclusionDataBytes(const OcclusionData& data) const override
    {
        return data.scene->GetBytes();
    }
    uint32_t GetStaticObjectCount(const OcclusionData& data) const override { return data.scene->GetObjectCount(); }
    uint32_t GetStaticObjectUserID(const OcclusionData& data, uint32_t object) const override
    {
        return data.scene->GetObjectUserID(object);
    }

    // --- Portals ---

    PortalStateBuffer* CreatePortalStates(const OcclusionData& data) override
    {
        const uint32_t count = data.scene->GetPortalCount();
        // Data without portals has no states. The null can go into the culling parameters as it
        // is, since KitView checks for it.
        if (count == 0)
            return nullptr;
        auto* states = NewWithLabel<PortalStateBuffer>(kMemCulling);
        // Rounds up to whole words: 40 portals take 2.
        states->openPortals.resize(DivideUp(count, 32));
        return states;
    }
    void DestroyPortalStates(PortalStateBuffer* states) override { DeleteWithLabel(states, kMemCulling); }
    uint32_t GetPortalCount(const OcclusionData& data) const override { return data.scene->GetPortalCount(); }
    uint32_t GetPortalUserID(const OcclusionData& data, uint32_t portal) const override
    {
        return data.scene->GetPortalUserID(portal);
    }
    void SetPortalState(const OcclusionData& data, PortalStateBuffer& states, uint32_t portal, bool isOpen) override
    {
        // The bits are packed in words, so the array's size alone would not catch a wrong index:
        // with 40 portals, 40 to 63 would still fall in the second word, and 64 would be past the
        // end.
        if (portal >= data.scene->GetPortalCount())
        {
            LogError("Invalid portal index");
            return;
        }
        // The shift counts within the word: portal 39 gives word 1 and the mask 1 << 7. The other
        // portals of the word keep their state.
        uint32_t& word = states.openPortals[portal / 32];
        const uint32_t bit = 1U << portal % 32;
        word = isOpen ? word | bit : word & ~bit;
    }

    // --- What a view sees ---

    OcclusionVisibility* CreateVisibility(const OcclusionData& data) override
    {
        return NewWithLabel<Visibility>(kMemTempJobAlloc, data);
    }
    void DestroyVisibility(OcclusionVisibility* visibility) override
    {
        // Deletes as the type that CreateVisibility made, so that the kit's result is freed too.
        DeleteWithLabel(static_cast<Visibility*>(visibility), kMemTempJobAlloc);
    }

    // Stores the kit's answer for one part of the view. False means that there is none; the
    // visibility must then not be merged or used to filter. The KitView lives only until the query
    // returns.
    bool QueryCameraVisibility(OcclusionVisibility& visibility, const SceneCullingParameters& parameters, uint32_t job,
                               uint32_t jobCount) override
    {
        auto& query = static_cast<Visibility&>(visibility);
        query.result = query.data.scene->QueryView(KitView(parameters), job, jobCount);
        return query.result != nullptr;
    }

    // Needs at least one visibility, and a successful query in each. Afterwards the first one
    // stands for the whole view: its result has taken in the others, and its visibleObjects holds
    // every object found, in the order of first sight rather than by number.
    void MergeVisibility(std::span<OcclusionVisibility* const> visibilities) override
    {
        Host::OcclusionResult& first = *static_cast<Visibility&>(*visibilities[0]).result;
        dynamic_array<bool> isListed(static_cast<Visibility&>(*visibilities[0]).data.scene->GetObjectCount(),
                                     kMemTempAlloc);
        IndexList& objects = visibilities[0]->visibleObjects;
        // Room for each static object once is enough, since the loop below lists none twice.
        objects.Allocate(uint32_t(isListed.size()));
        for (const OcclusionVisibility* visibility : visibilities)
        {
            const Host::OcclusionResult& part = GetResult(*visibility);
            // The first result is not merged with itself, but its objects still have to be listed.
            if (&part != &first)
                first.Merge(part);
            // The exchange marks the object and tells whether it was marked before. If one part
            // has 1, 2, 3 and the next 2, 4, the list becomes 1, 2, 3, 4. Numbers beyond the
            // scene's count are left out.
            for (const uint32_t object : part.objects)
                if (object < isListed.size() && !std::exchange(isListed[object], true))
                    objects.indices[objects.size++] = object;
        }
    }

    // The list holds indices into boxes. It is narrowed in place, and an index stays if the kit
    // sees its box.
    void FilterVisibleBoxes(const OcclusionVisibility& visibility, const AABB* boxes, IndexSlice& list) override
    {
        const Host::OcclusionResult& result = GetResult(visibility);
        list.KeepIf([&](uint32_t index) { return result.IsVisible(ToKit(boxes[index])); });
    }
    void CullSpheres(const OcclusionVisibility& visibility, std::span<const Sphere> spheres, uint8_t* states,
                     uint8_t visibleBit) override
    {
        const Host::OcclusionResult& result = GetResult(visibility);
        // There is one state byte for each sphere, in the same order. Only visibleBit changes:
        // with visibleBit 4, a hidden sphere's 5 becomes 1 and a visible one's 1 becomes 5.
        for (const Sphere& sphere : spheres)
        {
            *states = result.IsVisible(ToKit(sphere)) ? *states | visibleBit : *states & ~visibleBit;
            ++states;
        }
    }
    void CullLocalLights(const OcclusionVisibility& visibility, const Sphere* spheres, const uint8_t* flags,
                         IndexSlice& lights) override
    {
        const Host::OcclusionResult& result = GetResult(visibility);
        lights.KeepIf(
            [&](uint32_t index)
            {
                const Host::OcclusionBox box = ToKit(spheres[index]);
                // A light whose flag is not zero must be connected to the view as well as visible.
                // For the others the second question is not asked.
                return result.IsVisible(box) && (!flags[index] || result.IsConnected(box));
            });
    }

    // --- What throws shadows into a view ---

    OcclusionShadowCuller* CreateShadowCuller() override
    {
        return NewWithLabel<OcclusionShadowCuller>(kMemTempJobAlloc);
    }
    void DestroyShadowCuller(OcclusionShadowCuller* culler) override { DeleteWithLabel(culler, kMemTempJobAlloc); }
    // Has to come before the two cull methods if they are to leave anything out. The parameters
    // must have occlusion data here, as its scene is used unchecked.
    void PrepareShadowCuller(OcclusionShadowCuller& culler, const SceneCullingParameters& parameters,
                             const Vector3f& lightDirection, std::span<const AABB> visibleBoxes) override
    {
        dynamic_array<Host::OcclusionBox> boxes(kMemTempAlloc);
        for (const AABB& box : visibleBoxes)
            boxes.push_back(ToKit(box));
        culler.shadows = parameters.occlusionData->scene->QueryShadows(
            KitView(parameters), {lightDirection.x, lightDirection.y, lightDirection.z}, boxes);
    }
    // The range counts the scene's own static objects, so the kit knows them by number and no
    // boxes are needed.
    IndexSlice CullStaticShadowCasters(const OcclusionShadowCuller& culler, uint32_t first, uint32_t end,
                                       uint32_t* indices) override
    {
        return Gather(first, end, indices,
                      [&](uint32_t object) { return !culler.shadows || culler.shadows->IsObjectVisible(object); });
    }
    // The boxes are indexed by the same numbers as the range, so the pointer is to the box of
    // object 0, not to that of first.
    IndexSlice CullShadowCasters(const OcclusionShadowCuller& culler, const AABB* boxes, uint32_t first, uint32_t end,
                                 uint32_t* indices) override
    {
        return Gather(first, end, indices,
                      [&](uint32_t index)
                      { return !culler.shadows || culler.shadows->IsVisible(ToKit(boxes[index])); });
    }

private:
    // Writes the accepted numbers from first up to, but not including, end to the start of
    // indices, in rising order. There must be room for end - first of them. From 4 to 8, with 5
    // and 7 accepted, it gives {5, 7} and size 2; an empty range gives size 0.
    template <class Function>
    static IndexSlice Gather(uint32_t first, uint32_t end, uint32_t* indices, Function function)
    {
        IndexSlice found = {indices, 0};
        for (; first < end; ++first)
            if (function(first))
                indices[found.size++] = first;
        return found;
    }
} s_OcclusionCulling;
} // namespace

// The module is static, so it is still there when the callbacks run later. Cleanup sets the
// interface to null, so that it is not found after the module has ended.
void RegisterModule_Umbra()
{
    static Module module{.initialize = [] { SetOcclusionCullingInterface(&s_OcclusionCulling); },
                         .cleanup = [] { SetOcclusionCullingInterface(nullptr); }};
    ModuleCallbacks::Get().AddModule(module);
}
