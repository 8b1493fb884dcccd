// The light from probes at each place on a large object. Objects without a volume of probes use a single one.
uniform sampler3D quarn_ProbeVolumeSH; // side by side: red, green and blue light, then what baked shadows leave of lamps
uniform mat4 quarn_ProbeVolumeWorldToObject;
uniform vec4 quarn_ProbeVolumeParams, quarn_ProbeVolumeSizeInv, quarn_ProbeVolumeMin;
bool hasProbeVolume() { return quarn_ProbeVolumeParams.x > 0.0; }
vec4 readProbeVolume(vec3 place, int block)
{
    vec3 inVolume = quarn_ProbeVolumeParams.y > 0.0 ? (quarn_ProbeVolumeWorldToObject * vec4(place, 1)).xyz : place;
    vec3 coord = (inVolume - quarn_ProbeVolumeMin.xyz) * quarn_ProbeVolumeSizeInv.xyz;
    float halfTexel = quarn_ProbeVolumeParams.z * 0.5;
    coord.x = clamp(coord.x * 0.25, halfTexel, 0.25 - halfTexel) + float(block) * 0.25;
    return texture(quarn_ProbeVolumeSH, coord);
}
/// `ownProbe` is the light of the one probe on the normal.
vec3 getProbeLight(vec3 place, vec4 normal, vec3 ownProbe)
{
    if (!hasProbeVolume())
        return ownProbe;
    return vec3(dot(readProbeVolume(place, 0), normal), dot(readProbeVolume(place, 1), normal),
                dot(readProbeVolume(place, 2), normal));
}
/// What baked shadows leave of the light that is drawn, whose channel is chosen by quarn_OcclusionMaskSelector.
float getProbeShadow(vec3 place, vec4 channel)
{
    bool hasShadows = hasProbeVolume() && quarn_ProbeVolumeParams.w == 0.0;
    return hasShadows ? dot(readProbeVolume(place, 3), channel) : 1.0;
}
