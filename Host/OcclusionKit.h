#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// The interface to a kit that knows which objects hide which. The kit bakes its own data from the static objects of a
// game's scenes.

namespace Host
{
struct OcclusionBox
{
    float min[3];
    float max[3];
};

struct OcclusionView
{
    float position[3];
    float worldToClip[16];       ///< column by column
    const float (*planes)[4];    ///< facing inwards: the normal, then the distance
    int planeCount;              ///< planes from the seventh on cut off more than the projection does
    const uint32_t* openPortals; ///< a bit for each; null when there are none
};

/// What can be seen in a view.
class OcclusionResult
{
public:
    virtual ~OcclusionResult() = default;
    virtual bool IsVisible(const OcclusionBox& box) const = 0;
    /// Whether there is a way from the viewer to the box that no closed portal blocks.
    virtual bool IsConnected(const OcclusionBox& box) const = 0;
    /// Adds the result for another part of the same view.
    virtual void Merge(const OcclusionResult& other) = 0;

    std::vector<uint32_t> objects; ///< the visible ones, by index
};

/// Tells which objects cast shadows that can be seen, for a directional light.
class OcclusionShadows
{
public:
    virtual ~OcclusionShadows() = default;
    virtual bool IsObjectVisible(uint32_t object) const = 0;
    virtual bool IsVisible(const OcclusionBox& caster) const = 0;
};

/// A scene's loaded data. Several threads may ask at once.
class OcclusionScene
{
public:
    virtual ~OcclusionScene() = default;
    virtual std::span<const std::byte> GetBytes() const = 0;
    // The user IDs are those that were given to the kit when it baked the data.
    virtual uint32_t GetObjectCount() const = 0;
    virtual uint32_t GetObjectUserID(uint32_t object) const = 0;
    virtual uint32_t GetPortalCount() const = 0;
    virtual uint32_t GetPortalUserID(uint32_t portal) const = 0;

    /// Finds what is visible in one of the `partCount` parts of a view. Returns null when that fails.
    virtual std::unique_ptr<OcclusionResult> QueryView(const OcclusionView& view, uint32_t part,
                                                       uint32_t partCount) const = 0;
    /// The boxes are those of everything else in sight: what doesn't belong to the baked scene.
    virtual std::unique_ptr<OcclusionShadows> QueryShadows(const OcclusionView& view, const float (&lightDirection)[3],
                                                           std::span<const OcclusionBox> boxes) const = 0;
};

/// Loads the occlusion data that a project has baked for its scenes.
class OcclusionKit
{
public:
    static OcclusionKit& Get();

    /// Copies the bytes. Returns null for data that it can't read, and sets `isOutdated` if an older version of the kit
    /// could.
    virtual std::unique_ptr<OcclusionScene> Load(std::span<const std::byte> bytes, bool& isOutdated) = 0;

protected:
    ~OcclusionKit() = default;
    static void Override(OcclusionKit* kit); ///< null for the host's own
};
} // namespace Host
