#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// What the engine asks of a kit that knows what hides what. The kit bakes its data itself, from the static objects of a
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
    int planeCount;              ///< from the seventh on, they cut off more than the projection does
    const uint32_t* openPortals; ///< a bit for each; null when there are none
};

/// The answers for a view.
class OcclusionResult
{
public:
    virtual ~OcclusionResult() = default;
    virtual bool IsVisible(const OcclusionBox& box) const = 0;
    /// Whether nothing closed lies between the box and all that is seen.
    virtual bool IsConnected(const OcclusionBox& box) const = 0;
    /// Adds what another part of the view sees.
    virtual void Merge(const OcclusionResult& other) = 0;

    std::vector<uint32_t> objects; ///< in sight, by their index
};

/// Knows whose shadows can be seen, for a directional light.
class OcclusionShadows
{
public:
    virtual ~OcclusionShadows() = default;
    virtual bool IsObjectVisible(uint32_t object) const = 0;
    virtual bool IsVisible(const OcclusionBox& caster) const = 0;
};

/// Loaded data. Any thread may ask, several at once.
class OcclusionScene
{
public:
    virtual ~OcclusionScene() = default;
    virtual std::span<const std::byte> GetBytes() const = 0;
    // The user IDs were given when the data were baked.
    virtual uint32_t GetObjectCount() const = 0;
    virtual uint32_t GetObjectUserID(uint32_t object) const = 0;
    virtual uint32_t GetPortalCount() const = 0;
    virtual uint32_t GetPortalUserID(uint32_t portal) const = 0;

    /// Finds what is visible in one of `partCount` parts of the view. Null when it fails.
    virtual std::unique_ptr<OcclusionResult> QueryView(const OcclusionView& view, uint32_t part,
                                                       uint32_t partCount) const = 0;
    /// The boxes are those of all that is in sight besides the scene's own objects.
    virtual std::unique_ptr<OcclusionShadows> QueryShadows(const OcclusionView& view, const float (&lightDirection)[3],
                                                           std::span<const OcclusionBox> boxes) const = 0;
};

/// Reads what a project has baked of its scenes, to tell what hides behind what.
class OcclusionKit
{
public:
    static OcclusionKit& Get();

    /// Copies the bytes. Null for data that it doesn't know; `isOutdated` when an older kit would.
    virtual std::unique_ptr<OcclusionScene> Load(std::span<const std::byte> bytes, bool& isOutdated) = 0;

protected:
    ~OcclusionKit() = default;
    static void Override(OcclusionKit* kit); ///< null for the host's own
};
} // namespace Host
