// While a level of detail fades into the next, each pixel shows one of them.
void leaveOutFaded(float fade)
{
#ifdef LOD_FADE_CROSSFADE
    float place = fract(dot(floor(gl_FragCoord.xy), vec2(0.25, 0.5625)) + 0.03125);
    if (fade < 0.0 ? place < -fade : place >= fade)
        discard;
#endif
}
