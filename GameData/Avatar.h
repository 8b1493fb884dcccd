#pragma once

#include "GameData/SerializedFile.h"

namespace GameData
{

/// A transform that animations move. Node 0 is the root, whose path is empty.
struct AvatarNode
{
    std::string path;
    int32_t parent = -1;
    std::array<float, 3> position = {};
};

/// The avatar of anything but a human.
StoredObject Avatar(const std::string& name, const std::vector<AvatarNode>& nodes, int32_t rootMotionNode = -1);

} // namespace GameData
