// Leaves out a part of the pixels, chosen by their place in the image.
void dissolve(float opacity)
{
    if (fract(52.9829189 * fract(dot(gl_FragCoord.xy, vec2(0.06711056, 0.00583715)))) >= opacity)
        discard;
}
