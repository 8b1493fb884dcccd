#pragma once

#include "GameData/Field.h"

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

// What a game needs so that light goes from surface to surface while it runs. It is worked out here, for scenes that
// are made of a few rectangles.

namespace GameData
{

/// A rectangle that passes light on: a system of its own, whose lightmap covers it. It is lit on the side from which
/// the columns go to the right and the rows go up.
struct LitRectangle
{
    std::string name;
    std::array<float, 3> corner;
    std::array<float, 3> columns, rows; ///< from the corner to the next ones
    int width = 8, height = 8;          ///< of the lightmap, even

    std::array<float, 3> Normal() const; ///< towards those who see it
    Hash128 SystemGuid() const;          ///< as the solver knows it
    Hash128 DataHash() const;            ///< after which its files are named
    Hash128 SurfaceGuid() const;         ///< of the one thing that lies in the system
};

struct LitProbes
{
    std::string name;
    std::vector<std::array<float, 3>> positions;

    Hash128 SetGuid() const;
    Hash128 DataHash() const;
};

/// The files, by their paths below the scene's folder.
std::map<std::string, std::string> Illumination(const std::vector<LitRectangle>& rectangles,
                                                const std::vector<LitProbes>& probes = {});

} // namespace GameData
