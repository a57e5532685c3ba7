/** No companion app exists that could finish a sign-in: people begin anew in this browser. */
export const GET = () => new Response(null, { status: 307, headers: { Location: "/login" } });
