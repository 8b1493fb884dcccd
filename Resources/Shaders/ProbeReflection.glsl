/// Where a reflection probe sees what a place reflects, which may stand on the walls of the probe's box.
vec3 seenFromProbe(vec3 place, vec3 direction, vec4 probe, vec3 boxMin, vec3 boxMax)
{
    if (probe.w <= 0.0)
        return direction;
    vec3 ways = (mix(boxMin, boxMax, greaterThan(direction, vec3(0))) - place) / direction;
    return place + direction * min(min(ways.x, ways.y), ways.z) - probe.xyz;
}
