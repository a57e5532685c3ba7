import { redirect } from "next/navigation";

export default function ComputersPage() {
  redirect("/settings/computers");
}
