#pragma once

/// The objects that rays can meet, in the order in which a device finds them quickest. Without such a device it holds
/// nothing: it only stands for the script's object.
struct RayTracingAccelerationStructure
{
};
